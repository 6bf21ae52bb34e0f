import { namedText, nameTag } from '@nadri/shared/e2ee/answer-name';
import { sha } from '@nadri/shared/e2ee/encoding';
import { freeze } from '@nadri/shared/e2ee/store/record-copy';
import { type ChatCryptoState, type ChatRoster, memberDevices } from './chat-records';

export type ChatAnswer = readonly ChatRoster[] | ChatCryptoState;

interface NamedAnswer {
  readonly path: string;
  /** The name that the service has given it. */
  readonly tag: string;
  readonly answer: ChatAnswer;
}

/** In all answers together: each of them takes some kilobytes. */
const MOST_PEOPLE = 16_384;

/**
 * Rosters and states of chats that the service need not send again as long as they are unchanged. They belong to one device of
 * one account, which has checked them.
 */
export class CheckedAnswers {
  private readonly unchecked = new WeakMap<ChatAnswer, NamedAnswer>();
  /** By path; what was used last is the last. */
  private readonly checked = new Map<string, NamedAnswer>();
  private device = '';

  /** `ask` sends the request, with the name of the answer that is known. What is returned is frozen if it has a name. */
  async read(
    device: string,
    path: string,
    ask: (tag?: string) => Promise<Response>,
    readWhole: (response: Response) => Promise<ChatAnswer | undefined>,
  ): Promise<ChatAnswer | undefined> {
    const known = this.find(device, path);
    let response = await ask(known?.tag);
    if (response.status === 304) {
      // Another answer may have come meanwhile, or another account signed in.
      const isStillKnown = known && known === this.find(device, path);
      const answer = isStillKnown && unchanged(known.answer, response);
      if (answer) {
        this.put(known);
        return answer;
      }
      response = await ask();
    }
    this.checked.delete(path);
    const answer = await readWhole(response);
    const tag = response.headers.get('ETag');
    if (answer && tag && tag === nameTag(await sha(namedText(answer)))) {
      this.unchecked.set(freeze(answer), { path, tag, answer });
    }
    return answer;
  }

  /** The device has found nothing wrong with the answer. */
  keep(device: string, answer: ChatAnswer): void {
    const named = this.unchecked.get(answer);
    if (!named) return;
    this.unchecked.delete(answer);
    if (device !== this.device) this.checked.clear();
    this.device = device;
    this.put(named);
    let people = 0;
    for (const { path, answer } of [...this.checked.values()].reverse()) {
      people += peopleIn(answer);
      if (people > MOST_PEOPLE) this.checked.delete(path);
    }
  }

  private put(named: NamedAnswer): void {
    this.checked.delete(named.path);
    this.checked.set(named.path, named);
  }

  private find(device: string, path: string): NamedAnswer | undefined {
    return device === this.device ? this.checked.get(path) : undefined;
  }
}

const isState = (answer: ChatAnswer): answer is ChatCryptoState => !Array.isArray(answer);

const peopleIn = (answer: ChatAnswer): number =>
  isState(answer) ? memberDevices(answer).size : answer.length;

/** A state's name leaves out its sequence, which a header tells. */
function unchanged(answer: ChatAnswer, { headers }: Response): ChatAnswer | undefined {
  if (!isState(answer)) return answer;
  const sequence = headers.get('X-Nadri-Sequence');
  return sequence ? freeze({ ...answer, sequence: Number(sequence) }) : undefined;
}
