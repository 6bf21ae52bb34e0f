import { boolean, flag, id, listIn, readAnswer, record, time } from '@nadri/api-client/reading';
import { SingleRun } from '../core/single-run';
import { limitedSignal, meetingRequest } from './meeting-request';

export interface MeetingCreateResult {
  /** The link for guests; its last part is the meeting's id. */
  readonly url: string;
  readonly expiresAt: string;
}

export interface MeetingJoinResult {
  /** Identifies the participant to the service until they leave. Its part before the dot is the participant's id. */
  readonly leaveToken: string;
  readonly serverUrl: string;
  readonly participantToken: string;
}

const raisedHands = record({ participants: listIn(record({ identity: id, handRaised: flag })) });

/** What the service does for a meeting. A link is the meeting's id of 32 characters. */
export class MeetingsClient {
  private hasRecordings = false;
  private readonly capabilities = new SingleRun(async () => {
    const options = { signal: limitedSignal() };
    const request = meetingRequest('/recordings/capabilities', options);
    this.hasRecordings = (await readAnswer(record({ enabled: boolean }), request)).enabled;
  });

  constructor(
    /** The account's access token; guests have none. */
    readonly getToken: () => string | null,
  ) {}

  create(): Promise<MeetingCreateResult> {
    return readAnswer(record({ url: id, expiresAt: time }), this.organize(''));
  }

  status(link: string): Promise<{ readonly expiresAt: string }> {
    return readAnswer(record({ expiresAt: time }), meetingRequest(`/${link}`, { signal: limitedSignal() }));
  }

  async isHost(link: string): Promise<boolean> {
    const token = this.getToken();
    if (!token) return false;
    const request = meetingRequest(`/${link}/host`, { token, signal: limitedSignal() });
    return (await readAnswer(record({ isHost: flag }), request)).isHost;
  }

  /** `recordingConsent` is the id of the recording's notice that the user has agreed to. */
  join(link: string, name: string, recordingConsent: string | null): Promise<MeetingJoinResult> {
    const body = { name, ...(recordingConsent && { recordingConsent }) };
    const request = meetingRequest(`/${link}/join`, { method: 'POST', body, signal: limitedSignal() });
    return readAnswer(record({ leaveToken: id, serverUrl: id, participantToken: id }), request);
  }

  async leave(link: string, leaveToken: string): Promise<void> {
    await meetingRequest(`/${link}/leave`, { method: 'POST', token: leaveToken });
  }

  async raisedHands(link: string, token: string, signal: AbortSignal): Promise<ReadonlySet<string>> {
    const request = meetingRequest(`/${link}/participants`, { token, signal: limitedSignal(signal) });
    const { participants } = await readAnswer(raisedHands, request);
    return new Set(participants.filter(({ handRaised }) => handRaised).map(({ identity }) => identity));
  }

  async raiseHand(link: string, token: string, raised: boolean): Promise<boolean> {
    const options = { method: 'POST', token, body: { raised }, signal: limitedSignal() };
    return (await readAnswer(record({ raised: flag }), meetingRequest(`/${link}/hand`, options))).raised;
  }

  /** Whether the service records meetings at all. Once it does, it isn't asked again. */
  async canRecord(): Promise<boolean> {
    if (!this.hasRecordings) await this.capabilities.join();
    return this.hasRecordings;
  }

  async end(link: string): Promise<void> {
    await this.organize(`/${link}/end`);
  }

  async moderate(link: string, identity: string, action: 'mute' | 'remove'): Promise<void> {
    await this.organize(`/${link}/participants/${encodeURIComponent(identity)}/${action}`);
  }

  private organize(path: string): Promise<unknown> {
    return meetingRequest(path, { method: 'POST', token: this.getToken(), signal: limitedSignal() });
  }
}
