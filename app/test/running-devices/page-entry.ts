/*
 * Runs inside the application's page and publishes one object, `protectedChats`, through which a
 * test drives the encryption transports. A call names a transport type, a user, a method and
 * packed arguments; a new transport is built for it over the page's own runtime and services, and
 * its result or error goes back as data. Core operations and fetches pass through a wrapper that
 * lets the test kill the page after a step or replace a JSON answer. The globals `testInterest`
 * and `askTest` must exist before such a step runs.
 */
import type { AttachmentEnvelope } from '@nadri/shared/e2ee/attachment-envelope';
import { fetchAttachmentBlob } from '../../renderer/content/fetch-attachment-blob';
import { registerEncryptedAttachment } from '../../renderer/content/register-encrypted-attachment';
import { API_BASE_URL, platformAdapter } from '../../renderer/core/page-services';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { QrLoginTransport } from '../../renderer/e2ee/qr-login-transport';
import { RecoveryTransport } from '../../renderer/e2ee/recovery-transport';
import { SelfGroupTransport } from '../../renderer/e2ee/self-group-transport';
import {
  type CryptoRuntime,
  pageServices,
  type TransportServices,
} from '../../renderer/e2ee/transport-services';
import { type Interest, type Outcome, type PageSide, pack, type TestSide, unpack } from './between';
import { ComputerScreen } from './computer-screen';

/** The page's side of protected chats, run by a test inside the application's own page. */

declare const testInterest: Interest;
declare const askTest: <Question extends keyof TestSide>(
  question: Question,
  ...args: Parameters<TestSide[Question]>
) => Promise<Awaited<ReturnType<TestSide[Question]>>>;

/**
 * The fate is asked before the step but carried out after it, so the step has taken full effect
 * while its result never gets back to the transport. A step that rejects passes its error on
 * without reaching `die`.
 */
async function perform<T>(name: string, step: () => Promise<T>): Promise<T> {
  if (!testInterest.steps) return step();
  const fate = await askTest('begin', name);
  const result = await step();
  return fate === 'die after' ? askTest('die') : result;
}

const runtime: CryptoRuntime = {
  capabilities: platformAdapter.capabilities,
  getToken: () => platformAdapter.getToken(),
  invokeCrypto: (userId, op, input) =>
    perform(`core.${op}`, () => platformAdapter.invokeCrypto(userId, op, input)),
  fetchPreviewResource: async (url, image) => platformAdapter.fetchPreviewResource?.(url, image),
};

/**
 * Failed or non-JSON answers are returned with their body unread. A body can be read only once, so
 * a replaced answer needs a new Response, which keeps the old status and headers.
 */
async function hear(path: string, response: Response): Promise<Response> {
  const isJson = response.headers.get('content-type')?.startsWith('application/json');
  if (!testInterest.answers || !response.ok || !isJson) return response;
  const { status, headers } = response;
  return new Response(JSON.stringify(await askTest('falsify', path, await response.json())), {
    status,
    headers,
  });
}

/**
 * `pageServices` is the prototype, so members other than these two are inherited from it.
 */
const services: TransportServices = Object.create(pageServices, {
  isOnline: { value: () => true },
  fetch: {
    value: (url: string, init: RequestInit) => {
      const { pathname } = new URL(url);
      const headers = new Headers(init.headers);
      // A lie has not been heard yet.
      if (testInterest.answers) headers.delete('X-Nadri-Known');
      // The step is named by method and path without the query, such as `POST /chats/1/events`, so
      // a pattern ending in `events$` matches it. The answer is falsified inside the step, before
      // a possible death.
      return perform(`${init.method} ${pathname}`, async () =>
        hear(pathname, await pageServices.fetch(url, { ...init, headers })),
      );
    },
  },
});

const transports = {
  CryptoTransport: (userId: string) => new CryptoTransport(runtime, userId, API_BASE_URL, services),
  SelfGroupTransport: (userId: string) => new SelfGroupTransport(runtime, userId, API_BASE_URL, services),
  RecoveryTransport: (userId: string) => new RecoveryTransport(runtime, userId, API_BASE_URL, services),
  QrLoginTransport: (userId: string) => new QrLoginTransport(runtime, userId, services),
  ComputerScreen: () =>
    new ComputerScreen(runtime, services, (access, refresh) => platformAdapter.saveSession(access, refresh)),
};

async function outcomeOf(work: () => unknown): Promise<Outcome> {
  try {
    return { result: await pack(await work()) };
  } catch (error) {
    // Spreading an Error copies only its own enumerable fields, which leaves out `name` and
    // `message`; they are added by hand.
    const { name, message } = error as Error;
    return { failure: { ...(error as object), name, message } };
  }
}

const page: PageSide = {
  call: (type, userId, method, args) =>
    outcomeOf(() => {
      const transport = transports[type as keyof typeof transports](userId);
      const called = transport[method as keyof typeof transport] as (...given: unknown[]) => unknown;
      // The method was taken off its object, so `apply` has to give it back its `this`.
      return called.apply(transport, unpack(args) as unknown[]);
    }),
  platform: (member, args) =>
    (platformAdapter as unknown as Record<string, (...given: unknown[]) => unknown>)[member]!(...args),
  download: (chatId, envelope) =>
    outcomeOf(async () => {
      const { url, originalName, mimeType } = registerEncryptedAttachment(
        chatId,
        envelope as AttachmentEnvelope,
        API_BASE_URL,
      );
      const blob = await fetchAttachmentBlob(url, platformAdapter.getToken());
      return new File([blob], originalName, { type: mimeType });
    }),
};

Object.assign(globalThis, { protectedChats: page });
