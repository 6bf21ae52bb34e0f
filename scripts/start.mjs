// Sets up and starts the application against the local service; outside Linux only the service, for browsers.
//   --profile NAME   a separate installation with its own session, to talk to oneself as another account
//   --headless       without a window on the screen
//   --watch          rebuild on changes: pages reload, the host restarts
//   --empty          do not fill the service with demonstration data
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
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
let mayStartService = true;
/** While one build of the service is waited for, the next one may replace it. */
let serviceBuilds = 0;
const serviceData = join(root, '.run', 'service');
/** Another clone's service has other accounts: whoever took it over would sign everybody out. */
let isForeign = false;
let stopping = false;

function run(name, script, args, env = {}) {
  const child = spawn(process.execPath, ['--enable-source-maps', script, ...args], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: { ...process.env, ...env },
  });
  children[name] = child;
  child.on('exit', (code) => {
    if (children[name] !== child) return;
    children[name] = null;
    if (name === 'host') stop(code ?? 0);
  });
  return child;
}

/** The start that keeps this clone's service running, if there is one. */
function serviceOwner() {
  const file = join(serviceData, 'owner');
  const pid = existsSync(file) ? Number(readFileSync(file, 'utf8')) : 0;
  return pid && isRunning(pid) ? pid : null;
}

/** An owner that lives has only ended its service to run a newer build of it. */
const mayTakeOver = () => !isForeign && [null, process.pid].includes(serviceOwner());

/** "preparing" while it fills its folder or is too busy to answer. */
async function serviceState() {
  try {
    const { ok, status } = await fetch(`${origin}/health`, { signal: AbortSignal.timeout(1000) });
    if (ok) isForeign = !children.service && !serviceOwner();
    return ok ? 'ready' : status === 503 ? 'preparing' : 'absent';
  } catch (error) {
    return error.name === 'TimeoutError' ? 'preparing' : 'absent';
  }
}

/** One service serves every profile: a second start uses the running one. Returns whether it's worth another try. */
async function startService() {
  const builds = serviceBuilds;
  const state = await serviceState();
  if (state === 'ready' || stopping || (isStarted && !mayTakeOver())) return true;
  if (state === 'absent') {
    const args = ['--data', serviceData, '--port', new URL(origin).port];
    args.push('--web', join(build, 'web'));
    if (!flags.includes('--empty')) args.push('--seed');
    if (isStarted) args.push('--quiet');
    run('service', join(serviceFolder(build), 'cli.js'), args);
  } else if (!isStarted) {
    console.log('Локальный сервис ещё готовится, ждём его…');
  }
  // A service that has just filled its folder is away for a moment, too.
  for (let absences = 0; absences < 50 && !stopping; ) {
    const present = await serviceState();
    if (present === 'ready' || builds !== serviceBuilds) return true;
    absences = present === 'absent' && !children.service ? absences + 1 : 0;
    await pause(100);
  }
  // The other start has ended before its service was ready.
  if (state === 'preparing' && !stopping) return startService();
  if (!stopping) console.error('Локальный сервис не запустился.');
  return false;
}

function startHost() {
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

let endingHost = null;
function restartHost() {
  // Host and bridge scripts are often built one after the other.
  if (endingHost) return;
  endingHost = children.host;
  if (!endingHost) return startHost();
  children.host = null;
  endingHost.once('exit', () => {
    endingHost = null;
    startHost();
  });
  endingHost.kill('SIGTERM');
}

if (watch) {
  build = await watchAll((what) => {
    if (!isStarted) return;
    if (what === 'pages') children.host?.send('reload-pages');
    else if (what !== 'service') restartHost();
    else {
      serviceBuilds++;
      mayStartService = true;
      children.service?.kill('SIGTERM');
    }
  });
} else {
  build = await buildAll();
}
const ownsService = !process.env.NADRI_API_ORIGIN;
if (ownsService) mayStartService = await startService();
if (!mayStartService && !watch) stop(1);
startHost();
isStarted = true;
// The service ends with the start that ran it: another one takes it over. One that fails isn't tried again and again.
while (ownsService && !stopping) {
  await pause(1000);
  if (children.service) continue;
  if (mayStartService) mayStartService = await startService();
  else if ((await serviceState()) === 'ready') mayStartService = true;
}
