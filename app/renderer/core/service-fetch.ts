import { API_ORIGIN } from '@nadri/shared/configuration';
import { sendUpload } from './upload-request';

export interface ServiceRequest extends RequestInit {
  /** Large: it goes on as long as something goes out. */
  isUpload?: boolean;
}

/**
 * The one function that adds the access token to a request. Addresses come from peers, too: only the service itself
 * gets token and cookies, every other host an anonymous request.
 */
export async function serviceFetch(
  url: string,
  token: string | null | undefined,
  { isUpload, ...init }: ServiceRequest = {},
  serviceOrigin: string = API_ORIGIN,
): Promise<Response> {
  const address = new URL(url, serviceOrigin);
  if (address.origin !== new URL(serviceOrigin).origin) {
    return fetch(address.href, { ...init, credentials: 'omit' });
  }
  const headers = new Headers(init.headers);
  if (token) headers.set('Authorization', `Bearer ${token}`);
  const send = isUpload ? sendUpload : fetch;
  return send(address.href, { ...init, headers });
}
