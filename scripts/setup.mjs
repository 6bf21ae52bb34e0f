// Brings a machine to the point where the project builds. Runs before anything is installed: Node's own modules only.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];

/** Debian package by the program or library that shows it is there. */
const RUN_PACKAGES = { zenity: 'zenity', 'xdg-open': 'xdg-utils', xclip: 'xclip' };
const TEST_PACKAGES = {
  Xvfb: 'xvfb',
  openbox: 'openbox',
  'dbus-run-session': 'dbus',
  xdotool: 'xdotool',
  wmctrl: 'wmctrl',
  'gnome-keyring-daemon': 'gnome-keyring',
  dunst: 'dunst',
  openssl: 'openssl',
};
/** Without these the tests still run: with boxes for emoji, and with the whole page engine, which starts slowly. */
const HELPFUL_TEST_PACKAGES = ['fonts-noto-color-emoji', 'chromium-headless-shell'];
const LIBRARIES = { 'libXtst.so.6': 'libxtst6', 'libXt.so.6': 'libxt6' };

function onPath(program) {
  return (process.env.PATH ?? '').split(':').some((folder) => folder && existsSync(join(folder, program)));
}

function hasLibrary(name) {
  const known = spawnSync('ldconfig', ['-p'], { encoding: 'utf8' });
  return known.status !== 0 || known.stdout.includes(name);
}

function isInstalled(debianPackage) {
  return spawnSync('dpkg', ['-s', debianPackage], { stdio: 'ignore' }).status === 0;
}

function isDebianRoot() {
  return process.platform === 'linux' && process.getuid?.() === 0 && onPath('apt-get');
}

/** What apt-get says while another program installs packages. The last word is from older versions. */
const LOCKED = /Could not get lock .*(held by process|unavailable)/;

/** Waits while another program installs packages, such as the system's updates: apt-get itself would fail. */
async function aptGet(...args) {
  for (let isWaiting = false; ; isWaiting = true) {
    const command = spawn('apt-get', ['-qq', ...args], {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C' },
    });
    let lock = '';
    createInterface(command.stderr).on('line', (line) => {
      if (LOCKED.test(line)) lock = line;
      if (!lock) console.error(line);
    });
    const [code] = await Promise.race([
      once(command, 'close'),
      // A service that a package has started may keep the output open for good.
      once(command, 'exit').then((exit) => pause(1_000, exit)),
    ]);
    if (code === 0 || !lock) return code === 0;
    if (!isWaiting) {
      console.log(`Сейчас пакеты устанавливает другая программа. Ждём, пока она закончит…\n${lock}`);
    }
    await pause(1_000);
  }
}

async function installDebianPackages(needed, helpful) {
  console.log(`Устанавливаются системные пакеты: ${[...needed, ...helpful].join(', ')}`);
  const install = (names) => aptGet('install', '-y', '--no-install-recommends', ...names);
  const isReady = (await aptGet('update')) && (await install([...needed, ...helpful]));
  // Not every system based on Debian has the helpful ones.
  if (!isReady && !(await install(needed))) throw new Error('Системные пакеты не установились.');
}

export async function ensureSystemPackages({ tests = false } = {}) {
  if (process.platform !== 'linux') return;
  const missing = [];
  const hasBrowser = Boolean(process.env.NADRI_BROWSER) || BROWSERS.some(onPath);
  if (!hasBrowser) missing.push('chromium');
  const programs = tests ? { ...RUN_PACKAGES, ...TEST_PACKAGES } : RUN_PACKAGES;
  for (const [program, name] of Object.entries(programs)) if (!onPath(program)) missing.push(name);
  for (const [library, name] of Object.entries(LIBRARIES)) if (!hasLibrary(library)) missing.push(name);
  const helpful = tests && isDebianRoot() ? HELPFUL_TEST_PACKAGES.filter((name) => !isInstalled(name)) : [];
  if (missing.length + helpful.length === 0) return;
  if (isDebianRoot()) return installDebianPackages(missing, helpful);
  if (!hasBrowser) {
    console.error(
      'Не найден браузерный движок: установите Chromium, Chrome или Edge (в Debian: apt install chromium).',
    );
    process.exit(1);
  }
  const needed = `Не хватает системных пакетов: ${missing.join(', ')}.`;
  if (tests) {
    console.error(`${needed} Установите их и повторите запуск.`);
    process.exit(1);
  }
  console.warn(`${needed} Без них часть возможностей будет недоступна.`);
}

/**
 * Installs the npm packages unless those of the present lock file are in place. Compiling the native ones can take
 * minutes: all others can be used as soon as this returns, and the native ones once its promise resolves.
 */
export async function ensureNodeModules() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Нужен Node.js 20.19 или новее, а здесь ${process.versions.node}.`);
    process.exit(1);
  }
  const digest = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .update(process.versions.modules)
    .digest('hex');
  const mark = join(root, 'node_modules', '.nadri-installed');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === digest) return;
  console.log('Устанавливаются пакеты npm…');
  // Windows finds `npm` only through a shell.
  const options = { cwd: root, stdio: 'inherit', shell: true };
  const npm = (command) => `npm ${command} --no-audit --no-fund --loglevel=error`;
  // What is there already stays: a fresh installation compiles native packages again.
  const isUpdated = existsSync(mark) && spawnSync(npm('install --no-save'), options).status === 0;
  if (!isUpdated) {
    if (spawnSync(npm('ci --ignore-scripts'), options).status !== 0) process.exit(1);
    const [code] = await once(spawn(npm('rebuild'), options), 'exit');
    if (code !== 0) process.exit(1);
  }
  mkdirSync(dirname(mark), { recursive: true });
  writeFileSync(mark, digest);
}
