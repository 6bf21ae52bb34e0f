import { API_ORIGIN } from '@nadri/shared/configuration';

/**
 * The one function that adds the access token to a request. Addresses come from peers, too: only the service itself
 * gets token and cookies, every other host an anonymous request.
 */
export async function serviceFetch(
  url: string,
  token: string | null | undefined,
  init: RequestInit = {},
  serviceOrigin: string = API_ORIGIN,
): Promise<Response> {
  const address = new URL(url, serviceOrigin);
  if (address.origin !== new URL(serviceOrigin).origin) {
    return fetch(address.href, { ...init, credentials: 'omit' });
  }
  const headers = new Headers(init.headers);
  if (token) headers.set('Authorization', `Bearer ${token}`);
  return fetch(address.href, { ...init, headers });
}
