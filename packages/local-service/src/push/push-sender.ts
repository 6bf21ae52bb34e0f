import { Agent, request } from 'node:https';
import { PRIVACY_CONTACT_EMAIL } from '@nadri/shared/configuration';
import { generateRequestDetails, generateVAPIDKeys, type PushSubscription, type VapidKeys } from 'web-push';
import { readSecretFile } from '../core/secret-file';
import { SECOND } from '../core/time';
import { publicLookup } from '../public/public-fetch';

export interface PushDelivery {
  /** How long the push service keeps it for a browser that is not running. */
  readonly lifetimeSeconds: number;
  readonly urgency: 'normal' | 'high';
}

/** Fails with the status code of the push service. */
export type PushSender = (
  subscription: PushSubscription,
  payload: string,
  delivery: PushDelivery,
) => Promise<unknown>;

const SEND_TIME = 20 * SECOND;

/** Hands messages to the push services of the browsers' makers, encrypted for the one browser. */
export function pushSender(vapidKeys: VapidKeys): PushSender {
  const vapidDetails = { subject: `mailto:${PRIVACY_CONTACT_EMAIL}`, ...vapidKeys };
  // The address of a push service comes from the client.
  const agent = new Agent({ lookup: publicLookup });
  return (subscription, payload, { lifetimeSeconds, urgency }) => {
    const options = { vapidDetails, TTL: lifetimeSeconds, urgency };
    const { endpoint, method, headers, body } = generateRequestDetails(subscription, payload, options);
    return new Promise<void>((resolve, reject) => {
      const signal = AbortSignal.timeout(SEND_TIME);
      request(endpoint, { agent, method, headers: { ...headers }, signal }, (response) => {
        // Only the status matters; the rest could be endless.
        response.destroy();
        const { statusCode = 0 } = response;
        if (statusCode >= 200 && statusCode < 300) resolve();
        else reject(Object.assign(new Error('The push service refused the message'), { statusCode }));
      })
        .on('error', reject)
        .end(body);
    });
  };
}

/** Browsers accept pushes only from the holder of the pair that they subscribed to. */
export function readPushKeys(file: string): VapidKeys {
  return JSON.parse(readSecretFile(file, () => JSON.stringify(generateVAPIDKeys())).toString());
}
