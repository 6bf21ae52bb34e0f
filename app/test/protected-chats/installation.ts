import type { TestClient } from '@nadri/local-service/testing/client';
import type { CoordinationScope } from '../../renderer/e2ee/coordination';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { SelfGroupTransport } from '../../renderer/e2ee/self-group-transport';
import {
  type CryptoRuntime,
  pageServices,
  type ServiceAnswer,
  type TransportServices,
} from '../../renderer/e2ee/transport-services';
import type { DesktopCryptoStore } from '../../src/e2ee/desktop-crypto-store';
import { approveDevice, type Device, type StepWatcher, type TransportClass, textsOf } from './device';

const dead = () => new Promise<never>(() => {});

const truth = (_: string, answer: unknown) => answer;

/** One installed application: its protected store on the disk and the page's side of protected chats. */
export class Installation implements Device {
  transport!: CryptoTransport;
  selfGroup!: SelfGroupTransport;
  runtime!: CryptoRuntime;
  services!: TransportServices;
  /** Decides before every step whether the application ends there. */
  watch: StepWatcher = () => 'go on';
  /** Changes what the service answers, as a lying one would. */
  falsify: (path: string, answer: unknown) => unknown = truth;
  isOnline = true;
  #store!: DesktopCryptoStore;
  /** Operations that a killed application had begun: here they end before the next one starts. */
  #running = new Set<Promise<unknown>>();
  #kill!: () => void;
  /** Settles when the application was ended by `watch`. */
  death!: Promise<void>;

  constructor(
    private readonly openStore: () => DesktopCryptoStore,
    readonly client: TestClient,
  ) {
    this.#launch();
  }

  get userId(): string {
    return this.client.id;
  }

  /** Everything that was under way is lost; what is on the disk stays. */
  restart(): void {
    this.#kill();
    this.#store.close();
    this.#launch();
  }

  calm(): void {
    this.restart();
  }

  close(): void {
    this.#store.close();
  }

  open<T>(type: TransportClass<T>): T {
    return new type(this.runtime, this.userId, this.client.origin, this.services);
  }

  run(op: string, input: ServiceAnswer = {}): Promise<ServiceAnswer> {
    return this.#store.invoke(this.userId, op, input);
  }

  #launch(): void {
    const store = this.openStore();
    this.#store = store;
    const leftOver = Promise.allSettled(this.#running);
    const running = new Set<Promise<unknown>>();
    this.#running = running;
    this.watch = () => 'go on';
    let isAlive = true;
    let kill = () => {};
    this.death = new Promise((resolve) => {
      kill = () => {
        isAlive = false;
        resolve();
      };
    });
    this.#kill = kill;
    const end = () => {
      kill();
      return dead();
    };
    const perform = async <T>(name: string, step: () => Promise<T>): Promise<T> => {
      if (!isAlive) return dead();
      const fate = this.watch(name);
      if (fate === 'die before') return end();
      const result = await step();
      return fate === 'die after' || !isAlive ? end() : result;
    };

    this.runtime = {
      capabilities: { kind: 'electron' },
      getToken: () => this.client.accessToken,
      // Between page and host everything travels as a copy.
      invokeCrypto: (userId, op, input = {}) =>
        perform(`core.${op}`, async () => {
          await leftOver;
          if (!isAlive) return dead();
          const answer = store.invoke(userId, op, JSON.parse(JSON.stringify(input)));
          running.add(answer);
          const forget = () => running.delete(answer);
          answer.then(forget, forget);
          return structuredClone(await answer);
        }),
      fetchPreviewResource: async () => null,
    };
    this.services = {
      ...pageServices,
      scope: {} as CoordinationScope,
      isOnline: () => this.isOnline,
      fetch: (url, init) => {
        const { pathname } = new URL(url);
        return perform(`${init.method} ${pathname}`, async () => {
          if (!this.isOnline) throw new TypeError('fetch failed');
          const headers = new Headers(init.headers);
          // A lie has not been heard yet.
          if (this.falsify !== truth) headers.delete('X-Nadri-Known');
          return this.#answer(pathname, await fetch(url, { ...init, headers }));
        });
      },
    };
    this.transport = this.open(CryptoTransport);
    this.selfGroup = this.open(SelfGroupTransport);
  }

  async #answer(path: string, response: Response): Promise<Response> {
    const isJson = response.headers.get('content-type')?.startsWith('application/json');
    if (!response.ok || !isJson || this.falsify === truth) return response;
    const { status, headers } = response;
    return new Response(JSON.stringify(this.falsify(path, await response.json())), { status, headers });
  }

  /** Texts of the chat as this device has them, after catching up. */
  async read(chatId: string): Promise<string[]> {
    return textsOf(await this.transport.history(chatId));
  }

  approve(sibling: Installation): Promise<void> {
    return approveDevice(this, sibling);
  }
}
