import { readApart } from '@nadri/api-client/read-apart';
import { unlessSilent } from '@nadri/api-client/unless-silent';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { type ContactView, contactPinSnapshot } from '@nadri/shared/e2ee/contact-trust';
import { type CryptoTimingIds, withCryptoTiming } from '@nadri/shared/e2ee/crypto-diagnostics';
import { deviceRequestText } from '@nadri/shared/e2ee/device-trust-texts';
import { b64, sha, utf8 } from '@nadri/shared/e2ee/encoding';
import { ChatWaitingError, recipientAdmissionWaiting } from '@nadri/shared/e2ee/enrollment-error';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import type { ReceivedEvent, StoreOp, StoreResult } from '@nadri/shared/e2ee/store/store-operations';
import { cryptoCapabilityHeaders } from '../core/crypto-capabilities';
import { deviceProofNow, observeServerClock } from '../core/server-clock';
import { refreshDelayMs } from '../core/session-refresh';
import { AnswerMemory } from './answer-memory';
import type { ChatCryptoState } from './chat-records';
import type { ChatAnswer } from './checked-answers';
import { setContactMarker } from './contact-markers';
import { type CryptoCoordination, cryptoCoordination } from './coordination';
import { type Queue, runInOrder, Turn } from './queues';
import type { RunningUpload } from './running-uploads';
import { storeClient } from './store-client';
import {
  apiFailure,
  apiFailureStatus,
  CRYPTO_NETWORK_ERROR,
  cryptoNetworkError,
  errorText,
  withoutQuery,
} from './transport-errors';
import {
  type CryptoRuntime,
  pageServices,
  type ServiceAnswer,
  type TransportServices,
} from './transport-services';

export type RequestMethod = 'GET' | 'POST' | 'PUT';
export type RequestBody = object;

export interface DeviceIdentity {
  id: string;
  publicKey: string;
}

type RequestTerms = [
  method: RequestMethod,
  path: string,
  body?: RequestBody | undefined,
  proof?: boolean | undefined,
  expectedIdentity?: DeviceIdentity | undefined,
];

const SILENCE_LIMIT_MS = 15_000;
/** The service accepts signatures that are a few minutes old. */
const LARGEST_CLOCK_ERROR_MS = 60_000;
const HALF_DONE = /Pending operation must be resolved|Credential transition pending/;
const PENDING_RETRIES = 40;
const PENDING_RETRY_MS = 50;
/** Refused while a send, a commit or a change of the device's key is half done, which its owner ends soon. */
const WAITING_OPERATIONS: ReadonlySet<StoreOp> = new Set<StoreOp>([
  'members',
  'group_status',
  'create_group',
  'checkpoint',
  'key_package',
  'receive',
  'receive_batch',
  'join',
  'apply_commit',
  'prepare_commit',
  'prepare_credential_rotation',
  'rebase_credential_rotation',
  'prepare_deferred_send',
  'prepare_key_package',
  'prepare_send',
  'take_up',
]);

const LOWER_CASE_CODE = /^[a-z]+(?:_[a-z]+)+$/;
const LABELLED_ID = /[0-9a-f]{8}-[0-9a-f-]{27,}/gi;
/** What the service names, so that it need not be sent again. Holds the chat's id for a state. */
const CHAT_ANSWER_PATH = /^\/crypto\/chats\/(?:[^/?]+\/rosters|([^/?]+)\/state)$/;
/** Requests that change neither who may read a chat nor who is in its group. */
const HARMLESS_PATH = /^\/crypto\/chats\/[^/]+\/(?:key-packages\/consume|welcomes)$/;
const UPLOAD_PATH = /^\/crypto\/chats\/([^/]+)\/(?:events|attachments)$/;

export const pause = (milliseconds: number): Promise<void> =>
  new Promise((resolve) => setTimeout(resolve, milliseconds));

/** The form in which the store takes a text to sign. */
export const encodeSignedText = (text: string): string => b64(utf8(text));

const idsOf = (body: RequestBody | undefined) => {
  const { messageId, clientEventId } = (body ?? {}) as { messageId?: string; clientEventId?: string };
  return { messageId, clientEventId };
};

const labelOf = (method: RequestMethod, path: string) =>
  `${method} ${withoutQuery(path).replace(LABELLED_ID, ':id')}`;

/**
 * Talks to the account's protected store and, with proofs signed by this device, to the service. Holds no key material.
 * Objects are made freely, one for a screen or an action; what they must share lives in `coordination`.
 */
export class DeviceLink extends AnswerMemory {
  /** Fails unless the state continues what this device knows of the chat's group. Only what it returns is ever given out. */
  checkGroupState?: (chatId: string, state: ChatCryptoState) => Promise<ChatCryptoState>;
  /** The account's protected store. */
  readonly store = storeClient((op, input) => this.askStore(op, input));

  constructor(
    readonly runtime: CryptoRuntime,
    readonly userId: string,
    readonly baseUrl: string = API_ORIGIN,
    readonly services: TransportServices = pageServices,
  ) {
    super();
  }

  get coordination(): CryptoCoordination {
    return cryptoCoordination(this.services.scope);
  }

  /** The other person of a chat of two. The service's word counts only until the account knows it. */
  async partnerOf(chatId: string, others?: readonly string[]): Promise<string | null | undefined> {
    const told = this.services.partnerOf?.(chatId, others);
    const { partners } = await this.store.chat_partners({ told: { [chatId]: told ?? null } });
    return partners[chatId] ?? told;
  }

  runningUpload(chatId: string): RunningUpload | undefined {
    return this.coordination.uploads.find(`${this.userId}:${chatId}`);
  }

  async identity(): Promise<DeviceIdentity> {
    const { id, publicKey } = await this.store.identity();
    this.coordination.deviceIds.set(this.userId, id);
    return { id, publicKey };
  }

  private async askStore(op: StoreOp, input: object): Promise<unknown> {
    const { chatId, messageId, expectedClientEventId, clientEventId } = input as Partial<ReceivedEvent> &
      CryptoTimingIds;
    const ids = { chatId, messageId, clientEventId: expectedClientEventId ?? clientEventId };
    return withCryptoTiming(`core.${op}`, ids, async () => {
      const answer = await this.invokeStore(op, input);
      if (op === 'contact_observe') this.markContact(answer as StoreResult<typeof op>);
      if (op === 'contact_observe_all') {
        for (const one of (answer as StoreResult<typeof op>).observed) if (one) this.markContact(one);
      }
      if (op === 'contact_pins') {
        this.mark('pins', contactPinSnapshot((answer as StoreResult<typeof op>).pins));
      }
      return answer;
    });
  }

  private async invokeStore(op: StoreOp, input: object): Promise<unknown> {
    for (let attempt = 0; ; attempt++) {
      try {
        return await this.runtime.invokeCrypto(this.userId, op, input as Record<string, unknown>);
      } catch (error) {
        if (op === 'contact_observe') {
          const { roster } = input as { roster?: Partial<DeviceRoster> };
          this.mark(`contact:${roster?.userId}`, 'unavailable');
        }
        const text = errorText(error);
        // Nothing is left for its user to do.
        if (text.includes('SECURITY_ACCOUNT_RESET_RESUMING')) {
          throw new ChatWaitingError(recipientAdmissionWaiting);
        }
        const isPending = HALF_DONE.test(text);
        const isWaiting = isPending && WAITING_OPERATIONS.has(op);
        if (!isWaiting || attempt >= PENDING_RETRIES) {
          if (isPending || text.includes('Crypto core:') || LOWER_CASE_CODE.test(text)) {
            const failure = new Error(`[${op}] ${text}`);
            // Its owner waits for the service: what is refused here can be tried again like any other request.
            if (isWaiting) failure.name = CRYPTO_NETWORK_ERROR;
            throw failure;
          }
          throw error;
        }
      }
      await pause(PENDING_RETRY_MS);
    }
  }

  markContact({ targetUserId, currentFingerprint, status, revision }: ContactView): void {
    this.mark(`contact:${targetUserId}`, `${currentFingerprint} ${status} ${revision}`);
  }

  private mark(key: string, value: string): void {
    setContactMarker(this.runtime, this.userId, key, value);
  }

  /** Performs a step of the account that no other tab of the browser may perform meanwhile. Not re-entrant. */
  inOneTab<T>(name: string, step: () => Promise<T>): Promise<T> {
    if (this.runtime.capabilities.kind !== 'web') return step();
    const { locks } = this.services;
    if (!locks) throw new Error('Secure crypto mutation lock unavailable');
    return locks.request(`nadri-e2ee-${name}-${this.userId}`, step);
  }

  /**
   * Runs the step as a turn: one after another in each chat, and one at a time in the account's place. With a lock, tabs of
   * a browser share that place.
   */
  inTurn<T>(queue: Queue, chatId: string, step: (turn: Turn) => Promise<T>, lock?: string): Promise<T> {
    const enter = (work: () => Promise<void>) =>
      runInOrder(queue, this.userId, () => (lock ? this.inOneTab(lock, work) : work()));
    return runInOrder(queue, `${this.userId}:${chatId}`, () => Turn.take(enter, step));
  }

  /** This device's signature of a text, in base64. */
  async sign(text: string): Promise<string> {
    return (await this.store.sign({ bytes: encodeSignedText(text) })).signature;
  }

  async request<Answer = ServiceAnswer>(
    method: RequestMethod,
    path: string,
    body?: RequestBody,
    proof = false,
    expectedIdentity?: DeviceIdentity,
  ): Promise<Answer> {
    const ask = () => this.requestUncached<Answer>(method, path, body, proof, expectedIdentity);
    if (method === 'GET') return this.askOnce(path, ask);
    if (!HARMLESS_PATH.test(path)) this.forgetAnswers();
    return ask();
  }

  /** With a proof that it comes from this device. */
  signedRequest<Answer = ServiceAnswer>(
    method: RequestMethod,
    path: string,
    body?: RequestBody,
    expectedIdentity?: DeviceIdentity,
  ): Promise<Answer> {
    return this.request<Answer>(method, path, body, true, expectedIdentity);
  }

  async requestUncached<Answer = ServiceAnswer>(...request: RequestTerms): Promise<Answer> {
    const token = this.runtime.getToken();
    const lead = this.clockLead;
    try {
      return await this.requestOnce(...request);
    } catch (error) {
      if (apiFailureStatus(error) !== 401) throw error;
      // While a computer sleeps, its token expires and nothing replaces it.
      const isExpired = !!token && refreshDelayMs(token) === 0;
      // After a rest or a long upload, only the refusal tells the time with which the request had to be signed.
      const isTimeNew = Math.abs(this.clockLead - lead) > LARGEST_CLOCK_ERROR_MS;
      const isRefreshed = isExpired && (await this.services.refreshToken?.());
      if (!isRefreshed && !isTimeNew) throw error;
      return this.requestOnce(...request);
    }
  }

  /** By how much the computer's clock is ahead of the service's time, as far as that is known. */
  private get clockLead(): number {
    return Date.now() - this.now();
  }

  private async requestOnce<Answer>(...request: RequestTerms): Promise<Answer> {
    const [method, path, body] = request;
    const [isNamed, stateChatId] = (method === 'GET' && CHAT_ANSWER_PATH.exec(path)) || [];
    const read = <T>(response: Response): Promise<T> =>
      withCryptoTiming(`response.${labelOf(method, path)}`, idsOf(body), () =>
        this.readResponse(response, method, path),
      );
    if (!isNamed) return read(await this.respond(request));
    const answer = await this.coordination.checkedAnswers.read(
      this.device,
      path,
      (tag) => this.respond(request, tag),
      read,
    );
    if (!answer || !stateChatId) return answer as Answer;
    const state = await this.checkGroupState?.(stateChatId, answer as ChatCryptoState);
    this.keepChecked(answer);
    return (state ?? answer) as Answer;
  }

  /** This device has found nothing wrong with the answer, which need not come again as long as it is unchanged. */
  keepChecked(answer: ChatAnswer): void {
    this.coordination.checkedAnswers.keep(this.device, answer);
  }

  private get device(): string {
    return [this.baseUrl, this.userId, this.coordination.deviceIds.get(this.userId)].join();
  }

  /** `tag` names the answer that this device has already. */
  private async respond(
    [method, path, body, proof = false, expectedIdentity]: RequestTerms,
    tag?: string,
  ): Promise<Response> {
    const ids = idsOf(body);
    const label = labelOf(method, path);
    // The text that is signed must be the text that is sent, whatever the caller does with the object meanwhile.
    const text = body && JSON.stringify(body);
    const headers = await withCryptoTiming(`proof.${label}`, ids, async () =>
      proof ? this.proofHeaders(method, path, text, ids, expectedIdentity) : this.headers(),
    );
    if (tag) headers['X-Nadri-Known'] = tag;

    const uploadChatId = method === 'POST' && UPLOAD_PATH.exec(path)?.[1];
    const running = uploadChatId ? this.runningUpload(uploadChatId) : undefined;
    // Other messages of the chat go out meanwhile.
    const isUpload = !ids.messageId || ids.messageId === running?.messageId;
    const signal = isUpload ? running?.controller.signal : undefined;
    const fetch = unlessSilent(this.services.fetch, SILENCE_LIMIT_MS);
    const address = this.baseUrl + path;
    const send = (cache = {}) =>
      fetch(address, { method, headers, credentials: 'include', body: text, signal, ...cache });
    const startedAt = performance.now();
    const response = await withCryptoTiming(`http.${label}`, ids, () =>
      method === 'GET' ? readApart(address, send) : send(),
    ).catch(() => {
      throw cryptoNetworkError();
    });
    observeServerClock(this.baseUrl, response, startedAt);
    return response;
  }

  /** The service's time, as far as it is known: the computer's own clock may be hours off. */
  now(): number {
    return deviceProofNow(this.baseUrl);
  }

  private headers(): Record<string, string> {
    const headers: Record<string, string> = {
      'Content-Type': 'application/json',
      ...cryptoCapabilityHeaders,
    };
    const observation = this.clientObservation();
    if (observation) headers['X-Nadri-Client-Observation'] = observation;
    const token = this.runtime.getToken();
    if (token) headers['Authorization'] = `Bearer ${token}`;
    return headers;
  }

  /** Signs for a request with this text as its body. */
  async proofHeaders(
    method: RequestMethod,
    path: string,
    body = '{}',
    ids: Partial<ReturnType<typeof idsOf>> = {},
    expectedIdentity?: DeviceIdentity,
  ): Promise<Record<string, string>> {
    const headers = this.headers();
    const timestamp = this.now();
    const nonce = crypto.randomUUID().replaceAll('-', '');
    const bodyHash = await sha(body);
    const text = deviceRequestText({ method, path: withoutQuery(path), bodyHash, timestamp, nonce });
    const { id, signature } = await this.store.device_proof({
      bytes: encodeSignedText(text),
      ...(expectedIdentity && {
        expectedDeviceId: expectedIdentity.id,
        expectedPublicKey: expectedIdentity.publicKey,
      }),
      ...ids,
    });
    headers['X-Crypto-Device-Id'] = id;
    headers['X-Crypto-Timestamp'] = String(timestamp);
    headers['X-Crypto-Nonce'] = nonce;
    headers['X-Crypto-Signature'] = signature;
    return headers;
  }

  /** Header values take ASCII alone; JSON escapes keep every other character. */
  private clientObservation(): string | undefined {
    try {
      return JSON.stringify(this.services.observeClient()).replace(
        /[^\x20-\x7e]/g,
        (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
      );
    } catch {
      return undefined;
    }
  }

  async readResponse<Answer = ServiceAnswer>(
    response: Response,
    method: string,
    path: string,
  ): Promise<Answer> {
    const text = await response.text().catch(() => {
      throw cryptoNetworkError();
    });
    if (!response.ok) throw apiFailure(method, path, response.status, text);
    return (text ? JSON.parse(text) : undefined) as Answer;
  }
}
