/*
 * Asks for the ICE servers through the `get` inherited from `ApiClient` and hands the answer on
 * under its declared type, without passing it through a reader.
 */
import { ApiClient } from './api-client';
import type { Connection, HeaderMap } from './request';

/** In the form that a WebRTC peer connection takes. */
export interface IceServer {
  urls: string | string[];
  username?: string;
  credential?: string;
}

export class CallsClient extends ApiClient {
  getIceServers(): Promise<{ iceServers: IceServer[] }> {
    return this.get('/calls/ice-servers');
  }
}

export function createCallsClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): CallsClient {
  return new CallsClient(baseUrl, defaultHeaders, connection);
}
