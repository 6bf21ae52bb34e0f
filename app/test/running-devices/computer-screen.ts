import {
  exportLoginPublicKey,
  generateLoginKeyPair,
  loginQrText,
  openLoginEnvelope,
  postQrLogin,
  type QrLoginRequest,
} from '../../renderer/e2ee/devices/qr-login';
import { QrLoginTransport } from '../../renderer/e2ee/qr-login-transport';
import type { CryptoRuntime, TransportServices } from '../../renderer/e2ee/transport-services';

interface Tokens {
  accessToken: string;
  refreshToken: string;
}

/** A code is good for the page that shows it. */
let shown: { keys: CryptoKeyPair; request: QrLoginRequest } | undefined;

/** The sign-in screen of a computer that a phone is to let in. */
export class ComputerScreen {
  constructor(
    private readonly runtime: CryptoRuntime,
    private readonly services: TransportServices,
    private readonly saveSession: (accessToken: string, refreshToken: string) => void,
  ) {}

  /** Returns what the phone's camera reads. */
  async showCode(): Promise<string> {
    const keys = await generateLoginKeyPair();
    const publicKey = await exportLoginPublicKey(keys);
    const request = await postQrLogin<QrLoginRequest>('create', { publicKey }, null, this.services);
    shown = { keys, request };
    return loginQrText(request.id);
  }

  /** Once the phone has approved: takes the session and asks for the history; returns the id of that request. */
  async enter(): Promise<string> {
    const { keys, request } = shown!;
    const { id } = request;
    const { ciphertext } = await postQrLogin<QrLoginRequest>('poll', { id }, null, this.services);
    const invitation = await openLoginEnvelope(request, keys, ciphertext!);
    const session = await postQrLogin<Tokens>('consume', { id }, null, this.services);
    this.saveSession(session.accessToken, session.refreshToken);
    const transport = new QrLoginTransport(this.runtime, invitation.userId, this.services);
    return (await transport.createTransfer(JSON.stringify(invitation), id)).id;
  }
}
