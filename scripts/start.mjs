// Sets up and starts the application against the local service; outside Linux only the service, for browsers.
//   --profile NAME   a separate installation with its own session, to talk to oneself as another account
//   --headless       without a window on the screen
//   --watch          rebuild on changes: pages reload, the host restarts
//   --empty          do not fill the service with demonstration data
import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { buildAll, watchAll } from './build.mjs';
import { isRunning, serviceFolder } from './build-folders.mjs';
import { ensureNodeModules, ensureSystemPackages, root } from './setup.mjs';

const flags = process.argv.slice(2);
const watch = flags.includes('--watch');
const profile = flags.includes('--profile') ? flags[flags.indexOf('--profile') + 1] : 'default';
if (!profile || !/^[\w-]{1,40}$/.test(profile)) {
  console.error('Имя профиля: до 40 латинских букв, цифр, «-» и «_».');
  process.exit(1);
}

const origin = process.env.NADRI_API_ORIGIN || 'http://127.0.0.1:3000';
const isLinux = process.platform === 'linux';
if (!isLinux) {
  console.log(
    `Приложение для компьютера работает только в Linux; здесь Nadri откроется в браузере: ${origin}/`,
  );
}

await Promise.all([ensureSystemPackages(), ensureNodeModules()]);

const userData = join(root, '.run', 'profiles', profile);
mkdirSync(userData, { recursive: true, mode: 0o700 });

const headless = flags.includes('--headless') || (isLinux && !process.env.DISPLAY);
if (headless && !flags.includes('--headless')) {
  console.log('Экрана нет (DISPLAY не задан): приложение работает без окна.');
}

const children = { service: null, host: null };
let build;
let isStarted = false;
/** A service that failed to start isn't tried again until it was built anew or another start's has answered. */
let mayStartService = true;
let isHostRestarting = false;
let stopping = false;

function run(name, script, args, env = {}) {
  const child = spawn(process.execPath, ['--enable-source-maps', script, ...args], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: { ...process.env, ...env },
  });
  children[name] = child;
  child.on('exit', (code) => {
    children[name] = null;
    if (name !== 'host') return;
    if (isHostRestarting) startHost();
    else stop(code ?? 0);
  });
}

const serviceData = join(root, '.run', 'service');
/** What the last service that answered told of itself: its data folder and the process that started it. */
let lastService = null;

/**
 * Another clone's service has other accounts: replacing it would sign everybody out. A start that still runs has only
 * ended its service to start a newer build of it.
 */
function mayReplaceService() {
  if (!lastService) return true;
  const { dataFolder, startedBy } = lastService;
  return dataFolder === serviceData && (startedBy === process.pid || !isRunning(startedBy));
}

/** "preparing" while it fills its folder or is too busy to answer. */
async function serviceState() {
  try {
    const response = await fetch(`${origin}/health`, { signal: AbortSignal.timeout(1000) });
    if (!response.ok) return response.status === 503 ? 'preparing' : 'absent';
    lastService = await response.json();
    return 'ready';
  } catch (error) {
    return error.name === 'TimeoutError' ? 'preparing' : 'absent';
  }
}

function runService() {
  const args = ['--data', serviceData, '--port', new URL(origin).port, '--web', join(build, 'web')];
  if (!flags.includes('--empty')) args.push('--seed');
  if (isStarted) args.push('--quiet');
  run('service', join(serviceFolder(build), 'cli.js'), args);
}

/** One service serves every profile: a second start uses the running one. */
async function startService() {
  mayStartService = false;
  let hasRun = false;
  /** How often it may still be absent: one that has just filled its folder is away for a moment, too. */
  let patience = 0;
  // When the service is built anew meanwhile, the next call tries that build.
  while (!stopping && !mayStartService) {
    const state = await serviceState();
    if (state === 'ready') mayStartService = true;
    else if (state === 'preparing' || children.service) {
      if (patience === 0 && !isStarted && !children.service) {
        console.log('Локальный сервис ещё готовится, ждём его…');
      }
      patience = 50;
    } else if (patience > 0) patience--;
    else if (hasRun) return console.error('Локальный сервис не запустился.');
    else {
      runService();
      hasRun = true;
    }
    await pause(100);
  }
}

function startHost() {
  isHostRestarting = false;
  if (stopping || !isLinux) return;
  run('host', join(build, 'main.js'), [], {
    NADRI_API_ORIGIN: origin,
    NADRI_DESKTOP_USER_DATA_DIR: userData,
    NADRI_DEV_SECRET_KEY_FILE: join(userData, 'development-secret.key'),
    ...(headless ? { NADRI_HEADLESS: '1' } : {}),
    ...(watch && !headless ? { NADRI_DEVELOPER_TOOLS: '1' } : {}),
  });
}

function stop(code) {
  if (stopping) return;
  stopping = true;
  for (const child of Object.values(children)) child?.kill('SIGTERM');
  setTimeout(() => process.exit(code), 3000).unref();
  const wait = setInterval(() => {
    if (Object.values(children).some(Boolean)) return;
    clearInterval(wait);
    process.exit(code);
  }, 50);
}
process.on('SIGINT', () => stop(0));
process.on('SIGTERM', () => stop(0));

if (watch) {
  build = await watchAll((what) => {
    if (!isStarted) return;
    if (what === 'service') {
      mayStartService = true;
      children.service?.kill('SIGTERM');
      return;
    }
    // Host, bridge scripts and pages are often built at once, and a host that starts takes all of them.
    if (isHostRestarting) return;
    if (what === 'pages') {
      children.host?.send('reload-pages');
    } else {
      isHostRestarting = true;
      children.host?.kill('SIGTERM');
    }
  });
} else {
  build = await buildAll();
}
const ownsService = !process.env.NADRI_API_ORIGIN;
if (ownsService) await startService();
if (!mayStartService && !watch) stop(1);
startHost();
isStarted = true;
// The service ends with the start that ran it: another one takes it over.
while (ownsService && !stopping) {
  await pause(1000);
  if (children.service) continue;
  const state = await serviceState();
  if (state === 'ready') mayStartService = true;
  else if (state === 'absent' && mayStartService && mayReplaceService()) await startService();
}
