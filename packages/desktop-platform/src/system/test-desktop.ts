import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

/** The usual bus would start installed services by itself, and a test could not tell who answers. */
const busWithoutServices = (folder: string) => `
<!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
  "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig>
  <type>session</type>
  <listen>unix:dir=${folder}</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>`;

/** A display and a session bus of the test's own, which this process's environment leads to. */
export class TestDesktop {
  readonly home = mkdtempSync(join(tmpdir(), 'desktop-'));
  #children: ChildProcess[] = [];
  #previous = { ...process.env };

  /** With several monitors the display can't draw covered windows. */
  static async start(...monitors: string[]): Promise<TestDesktop> {
    const desktop = new TestDesktop();
    Object.assign(process.env, {
      HOME: desktop.home,
      XDG_DATA_HOME: join(desktop.home, 'data'),
      XDG_CONFIG_HOME: join(desktop.home, 'config'),
      XDG_RUNTIME_DIR: desktop.home,
      LC_ALL: 'C.UTF-8',
    });
    const busConfiguration = join(desktop.home, 'bus.conf');
    writeFileSync(busConfiguration, busWithoutServices(desktop.home));
    process.env.DBUS_SESSION_BUS_ADDRESS = await desktop.#firstLine(
      desktop.run('dbus-daemon', [`--config-file=${busConfiguration}`, '--nofork', '--print-address']),
    );
    // Without -noreset the server ends everybody's connection whenever its only client leaves.
    const sizes = monitors.length > 0 ? monitors : ['1280x800'];
    const screens = sizes.flatMap((size, index) => ['-screen', `${index}`, `${size}x24`]);
    const xinerama = sizes.length > 1 ? ['+xinerama'] : [];
    const args = ['-noreset', '-displayfd', '1', ...screens, ...xinerama, '-nolisten', 'tcp'];
    process.env.DISPLAY = `:${await desktop.#firstLine(desktop.run('Xvfb', args))}`;
    return desktop;
  }

  run(program: string, args: string[]): ChildProcess {
    const child = spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'] });
    this.#children.push(child);
    return child;
  }

  async stop(): Promise<void> {
    for (const child of this.#children.reverse()) {
      if (child.exitCode !== null || child.signalCode !== null) continue;
      child.kill();
      await once(child, 'exit');
    }
    for (const name of Object.keys(process.env)) if (!(name in this.#previous)) delete process.env[name];
    Object.assign(process.env, this.#previous);
    // What the programs started themselves may still write.
    rmSync(this.home, { recursive: true, force: true, maxRetries: 20 });
  }

  async #firstLine(child: ChildProcess): Promise<string> {
    const [line] = await once(createInterface(child.stdout!), 'line');
    return line;
  }
}
