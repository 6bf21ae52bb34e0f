/*
 * Adds logging in by a code on a computer's screen to `RecoveryTransport`. The constructor hands
 * the base class wrapped services, whose `fetch` puts the binding headers on requests that belong
 * to a login and passes the others on as they are. One `QrLogins` works on the parts that the base
 * class has built, and the public fields hand its methods on.
 */
import { API_ORIGIN } from '@nadri/shared/configuration';
import { qrBindingHeaders } from './devices/qr-login';
import { QrLogins } from './devices/qr-logins';
import { method } from './facade';
import { RecoveryTransport } from './recovery-transport';
import { type CryptoRuntime, pageServices, type TransportServices } from './transport-services';

/** The service takes what belongs to a login only from the page that began it. */
function withBinding(services: TransportServices): TransportServices {
  const isOfLogin = (path: string, body: unknown) =>
    path.startsWith('/crypto/qr-login/') ||
    (path === '/crypto/transfers' && typeof body === 'string' && !!JSON.parse(body).qrLoginRequestId);
  // Cutting off `API_ORIGIN` by length relies on the constructor's passing the same origin as the
  // base URL.
  const fetch: TransportServices['fetch'] = (url, init) => {
    if (!isOfLogin(url.slice(API_ORIGIN.length), init.body)) return services.fetch(url, init);
    return services.fetch(url, {
      ...init,
      headers: { ...(init.headers as Record<string, string>), ...qrBindingHeaders(services.scope) },
    });
  };
  // The other services are still read from the original through the prototype. A spread of the
  // result would lose them, and `fetch` too, which is not enumerable.
  return Object.create(services, { fetch: { value: fetch } });
}

/** What `RecoveryTransport` offers, for logging in by the code on a computer's screen. */
export class QrLoginTransport extends RecoveryTransport {
  /**
   * Field initialisers run after `super` and from top to bottom, so `parts` exists here, and this
   * field has to stay above those that use it.
   */
  private readonly logins = new QrLogins(
    this.parts.link,
    this.parts.log,
    this.parts.devices,
    this.parts.transfers,
  );

  constructor(runtime: CryptoRuntime, userId: string, services: TransportServices = pageServices) {
    super(runtime, userId, API_ORIGIN, withBinding(services));
  }

  // Phone
  readonly inspectLogin = method(this.logins, 'inspectLogin');
  readonly approveLogin = method(this.logins, 'approveLogin');
  readonly declineLogin = method(this.logins, 'declineLogin');
  readonly phoneLoginStatus = method(this.logins, 'phoneLoginStatus');
  readonly advanceLogin = method(this.logins, 'advanceLogin');
  readonly finishPhoneLogin = method(this.logins, 'finishPhoneLogin');

  // Computer
  readonly hasTrustedLocalHistory = method(this.logins, 'hasTrustedLocalHistory');
  readonly loginHistoryReady = method(this.logins, 'loginHistoryReady');
  readonly acknowledgeLogin = method(this.logins, 'acknowledgeLogin');
}
