/*
 * Runs the local service for a test, which can stop it, bring it back and register people with it.
 * `TestService.start` loads the Node modules through `importNode`, makes a temporary data folder
 * and launches the service on it. `restart` launches again with the same folder and port, and
 * `remove` ends the service and deletes the folder. `register` needs just an origin.
 */
import { importNode } from './import-node';

interface Fault {
  method?: string;
  path: string;
  times?: number;
  status?: number;
  dropAnswer?: boolean;
}

interface ServiceOptions {
  port?: number;
  dataFolder: string;
  clock?: () => number;
}

export interface RunningService {
  readonly origin: string;
  readonly faults: { add(fault: Fault): void };
  close(): Promise<void>;
}

/**
 * Typed by hand: `importNode` returns whatever type its caller names, and nothing compares it with
 * the module at run time.
 */
interface FileSystem {
  mkdtempSync(prefix: string): string;
  rmSync(path: string, options: { recursive: true; force: true }): void;
}

/** The local service with data that outlive its restarts. */
export class TestService {
  private constructor(
    private readonly files: FileSystem,
    private readonly options: ServiceOptions,
    private readonly launch: (options: ServiceOptions) => Promise<RunningService>,
    public running: RunningService,
  ) {}

  static async start(options: Omit<ServiceOptions, 'dataFolder'> = {}): Promise<TestService> {
    const files = await importNode<FileSystem>('node:fs');
    const { tmpdir } = await importNode<{ tmpdir(): string }>('node:os');
    const { startLocalService } = await importNode<{
      startLocalService(
        options: ServiceOptions & { faults: boolean; passwordCost: number },
      ): Promise<RunningService>;
    }>('@nadri/local-service');
    // `faults` and `passwordCost` come after the spread, so the given options cannot change them.
    const launch = (given: ServiceOptions) => startLocalService({ ...given, faults: true, passwordCost: 2 });
    // Port 0 lets the system pick a free port unless the options name one. `mkdtempSync` adds
    // random characters to the prefix, so tests running side by side do not share data.
    const complete = { port: 0, ...options, dataFolder: files.mkdtempSync(`${tmpdir()}/nadri-service-`) };
    return new TestService(files, complete, launch, await launch(complete));
  }

  get origin(): string {
    return this.running.origin;
  }

  /** Comes back at the same address. */
  async restart(whileDown: () => Promise<unknown>): Promise<void> {
    // Has to be read while the old service still has its address. The stored options may say port
    // 0: if the system then chose 51234, launching with 0 again could give another port, and open
    // pages would lose the service.
    const port = Number(new URL(this.origin).port);
    await this.running.close();
    await whileDown();
    // `running` is replaced here, so a test should read it anew after a restart and not keep the
    // old object, `faults` included.
    this.running = await this.launch({ ...this.options, port });
  }

  async remove(): Promise<void> {
    // Closed first, so that the service is done with the folder before it is deleted.
    await this.running.close();
    this.files.rmSync(this.options.dataFolder, { recursive: true, force: true });
  }
}

/** Somebody who uses the service without an application. */
export interface Person {
  readonly id: string;
  readonly accessToken: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests know what the service answers
  request(method: string, path: string, body?: object): Promise<{ body: any }>;
}

export async function register(origin: string, name: string): Promise<Person> {
  const { TestClient } = await importNode<{
    TestClient: { register(origin: string, name: string): Promise<Person> };
  }>('@nadri/local-service/testing/client');
  return TestClient.register(origin, name);
}
