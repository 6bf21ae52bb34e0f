import { PASSWORD, TestClient } from '@nadri/local-service/testing/client';
import type { AttachmentEnvelope } from '@nadri/shared/e2ee/attachment-envelope';
import type { Page } from 'playwright-core';
import { readSessionClaims } from '../../renderer/core/access-token';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { SelfGroupTransport } from '../../renderer/e2ee/self-group-transport';
import type { ServiceAnswer } from '../../renderer/e2ee/transport-services';
import type { StoredSession } from '../../src/bridge/types';
import { type Device, type Remote, type StepWatcher, textsOf } from '../protected-chats/device';
import { logIn, workspaceMenu } from '../support/application';
import { type Interest, type Outcome, type PageSide, pack, type TestSide, unpack } from './between';

declare const protectedChats: PageSide;

const goOn: StepWatcher = () => 'go on';
const believe: Device['falsify'] = (_, answer) => answer;
const never = () => new Promise<never>(() => {});

/** Taken for offline, the page leaves its account's protected chats to the test's own calls. */
const KEEP_PAGE_QUIET = "Object.defineProperty(navigator, 'onLine', { value: false });";

/** What was started, with the application's page in it. */
export interface PageHost {
  readonly page: Page;
  readonly ended: Promise<unknown>;
  /** Ends it in the midst of whatever it does. */
  kill(): void;
  /** Calls a member of the page's platform. */
  api(name: 'getSession' | 'invokeCrypto', ...args: never[]): Promise<unknown>;
}

/** From one start of the application to its end. */
interface Run<Host> {
  readonly host: Host;
  readonly death: Promise<void>;
  isOver: boolean;
  end(): void;
}

/**
 * The application itself, started for real. The transports run in its page, with its platform, its requests and its
 * session; the test calls them from outside.
 */
export abstract class PageDevice<Host extends PageHost = PageHost> implements Device {
  watch = goOn;
  /** From the next start on; otherwise the page works for its account as it does for users. */
  isPageQuiet = true;
  falsify = believe;
  readonly transport: Remote<CryptoTransport>;
  readonly selfGroup: Remote<SelfGroupTransport>;
  /** Acts in the application's own session. */
  readonly client: TestClient;
  readonly #prepared = new WeakSet<Page>();
  #run!: Run<Host>;

  protected constructor(protected readonly origin: string) {
    this.client = new TestClient(origin);
    this.transport = this.open(CryptoTransport);
    this.selfGroup = this.open(SelfGroupTransport);
  }

  /** Starts it on what was stored before. `pageScript` runs in the page before everything else. */
  protected abstract start(pageScript: string): Promise<Host>;
  /** Loads `page-entry.ts` into the page. */
  protected abstract loadEntry(page: Page): Promise<void>;
  /** Ends it and deletes what it stored. */
  protected abstract remove(): Promise<void>;

  get userId(): string {
    return this.client.id;
  }

  get host(): Host {
    return this.#run.host;
  }

  get death(): Promise<void> {
    return this.#run.death;
  }

  async signIn(email: string): Promise<void> {
    const { page } = this.host;
    await logIn(page, email, PASSWORD);
    await this.awaitSession();
  }

  /** Waits until the application shows the account's workspace, however it got there. */
  async awaitSession(): Promise<void> {
    await workspaceMenu(this.host.page).waitFor();
    await this.shareSession();
  }

  /** Kills the application, unless a step has done that, and starts it again on the same data. */
  async restart(): Promise<void> {
    const { host } = this.#run;
    this.#run.end();
    await host.ended;
    await this.launch();
    // Signed in as before, or not any more.
    const started = { name: /^(?:Открыть меню|Войти в) Nadri$/, includeHidden: true };
    await this.host.page.getByRole('button', started).waitFor();
    await this.shareSession();
  }

  async calm(): Promise<void> {
    this.watch = goOn;
    // It may have died in something that the work did not wait for.
    if (this.#run.isOver) await this.restart();
  }

  async close(): Promise<void> {
    this.client.disconnect();
    this.#run.isOver = true;
    await this.remove();
  }

  open<T>(type: new (...args: never[]) => T): Remote<T> {
    return new Proxy({} as Remote<T>, {
      get: (_, method) =>
        // `await` reads this of the object.
        method === 'then' || typeof method === 'symbol'
          ? undefined
          : (...args: unknown[]) => this.#ask('call', type.name, this.userId, method, args),
    });
  }

  run(op: string, input: ServiceAnswer = {}): Promise<ServiceAnswer> {
    const args = [this.userId, op, input] as never[];
    return this.host.api('invokeCrypto', ...args) as Promise<ServiceAnswer>;
  }

  /** Texts of the chat as this device has them, after catching up. */
  async read(chatId: string): Promise<string[]> {
    return textsOf(await this.transport.history(chatId));
  }

  /** A message's file, fetched and decrypted by the page. */
  download(chatId: string, envelope: AttachmentEnvelope): Promise<File> {
    return this.#ask('download', chatId, envelope) as Promise<File>;
  }

  /** Lets the test act in the session that the application has by now. */
  async shareSession(): Promise<void> {
    const session = (await this.host.api('getSession')) as StoredSession | null;
    const claims = readSessionClaims(session?.accessToken);
    if (claims) Object.assign(this.client, session, { id: claims.userId });
  }

  protected async launch(): Promise<void> {
    const host = await this.start(this.isPageQuiet ? KEEP_PAGE_QUIET : '');
    let resolveDeath = () => {};
    const death = new Promise<void>((resolve) => {
      resolveDeath = resolve;
    });
    const run: Run<Host> = {
      host,
      death,
      isOver: false,
      end: () => {
        run.isOver = true;
        host.kill();
        resolveDeath();
      },
    };
    this.watch = goOn;
    this.#run = run;
  }

  async #ask<Member extends keyof PageSide>(member: Member, ...args: Parameters<PageSide[Member]>) {
    const run = this.#run;
    let outcome: Outcome;
    try {
      const { page } = run.host;
      await this.#prepare(page, run);
      outcome = await page.evaluate(
        ([name, given]) =>
          (protectedChats[name as keyof PageSide] as (...all: unknown[]) => Promise<Outcome>)(...given),
        [member, (await pack(args)) as unknown[]] as const,
      );
    } catch (error) {
      if (run.isOver) return never();
      throw error;
    }
    if (run.isOver) return never();
    if ('failure' in outcome) throw Object.assign(new Error(outcome.failure.message), outcome.failure);
    return unpack(outcome.result);
  }

  /** Every load of the page needs its own transports. */
  async #prepare(page: Page, run: Run<Host>): Promise<void> {
    if (!this.#prepared.has(page)) {
      this.#prepared.add(page);
      await page.exposeFunction('askTest', (question: keyof TestSide, ...args: never[]) =>
        (this.#testSide(run)[question] as (...given: never[]) => unknown)(...args),
      );
    }
    const interest: Interest = { steps: this.watch !== goOn, answers: this.falsify !== believe };
    const isReady = await page.evaluate((testInterest) => {
      Object.assign(globalThis, { testInterest });
      return 'protectedChats' in globalThis;
    }, interest);
    if (isReady) return;
    await this.loadEntry(page);
  }

  #testSide(run: Run<Host>): TestSide {
    const die = () => {
      run.end();
      return never();
    };
    return {
      begin: async (step) => {
        if (run.isOver) return never();
        const fate = this.watch(step);
        return fate === 'die before' ? die() : fate;
      },
      die,
      falsify: (path, answer) => this.falsify(path, answer),
    };
  }
}
