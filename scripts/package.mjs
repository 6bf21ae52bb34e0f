// Builds an installable version of the application for the system and processor that this runs on.
//   release/nadri/           an installation: copy it anywhere and start current/nadri
//   release/nadri-….tgz      the same version as the package of an update
//   release/latest.json(.sig)  the feed that offers the package, when --feed and --key are given
// Settings:
//   NADRI_RELEASE_API_ORIGIN, NADRI_RELEASE_WEB_ORIGIN   the service's origins (environment)
//   NADRI_RELEASE_PRIVACY_EMAIL   where people write about their data (environment)
//   --feed URL      where installations will look for latest.json; without it they don't update themselves
//   --key FILE      Ed25519 private key (PEM) that signs the feed; installations trust its public half
//   --trust FILE    a further public key (PEM) to trust, so that keys can be changed; may be repeated
//   --web           build only the browser edition: release/web/, static files for the web origin
//   --notes FILE    text that the offered update shows
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import {
  copyFileSync,
  cpSync,
  createReadStream,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { isBuiltin } from 'node:module';
import { basename, dirname, join, relative } from 'node:path';
import { parseArgs } from 'node:util';
import { buildRelease as buildCore } from '../packages/e2ee-crypto/build.mjs';
import { buildRelease, buildWeb } from './build.mjs';
import { ensureNodeModules, root } from './setup.mjs';

const LAUNCHER = `#!/bin/sh
folder=$(dirname "$(readlink -f "$0")")
exec "$folder/node" "$folder/dist/main.js" "$@"
`;

const { values } = parseArgs({
  options: {
    feed: { type: 'string' },
    key: { type: 'string' },
    trust: { type: 'string', multiple: true, default: [] },
    notes: { type: 'string' },
    web: { type: 'boolean' },
  },
});
const {
  NADRI_RELEASE_API_ORIGIN: apiOrigin,
  NADRI_RELEASE_WEB_ORIGIN: webOrigin,
  NADRI_RELEASE_PRIVACY_EMAIL: privacyEmail,
} = process.env;
if (!apiOrigin || !webOrigin || !privacyEmail) {
  fail('Set NADRI_RELEASE_API_ORIGIN, NADRI_RELEASE_WEB_ORIGIN and NADRI_RELEASE_PRIVACY_EMAIL.');
}
if (values.web) {
  await packageWeb();
  process.exit(0);
}
if (process.platform !== 'linux') fail('The application can be packaged for Linux only.');
if (!values.feed !== !values.key) fail('A feed needs both --feed and --key.');

await ensureNodeModules();
const { version } = readJson(join(root, 'app/package.json'));
// An application that took itself for an older one would update for ever.
const configuration = readFileSync(join(root, 'packages/shared/src/configuration.ts'), 'utf8');
if (!configuration.includes(`APP_VERSION = '${version}'`))
  fail(`The shared configuration is not of ${version}.`);
const output = join(root, 'release');
const installation = join(output, 'nadri');
const folder = join(installation, 'versions', version);
const signingKey = values.key && createPrivateKey(readFileSync(values.key));
rmSync(output, { recursive: true, force: true });
mkdirSync(folder, { recursive: true });

const metafile = await buildRelease(join(folder, 'dist'), { define: definitions() });
copyPackages(metafile);
cpSync(join(root, 'app/resources'), join(folder, 'resources'), {
  recursive: true,
  filter: (path) => !path.endsWith('.mjs'),
});
const core = await buildCore();
copyFileSync(core, join(folder, 'resources', basename(core)));
copyFileSync(process.execPath, join(folder, 'node'));
writeFileSync(join(folder, 'nadri'), LAUNCHER, { mode: 0o755 });
writeFileSync(
  join(folder, 'package.json'),
  `${JSON.stringify({ name: 'nadri', version, type: 'module' })}\n`,
);
symlinkSync(join('versions', version), join(installation, 'current'));

const { create } = await import('tar');
const archive = join(output, `nadri-${version}-${process.platform}-${process.arch}.tgz`);
await create({ gzip: true, portable: true, file: archive, cwd: folder }, ['.']);
if (signingKey) await writeFeed();
console.log(`${relative(root, installation)}/current/nadri, ${relative(root, archive)}`);

/** The session's cookie reaches the API only when both origins belong to one site. */
async function packageWeb() {
  await ensureNodeModules();
  const folder = join(root, 'release/web');
  await buildWeb(folder);
  console.log(relative(root, folder));
}

function definitions() {
  const definitions = {
    __NADRI_API_ORIGIN__: apiOrigin,
    __NADRI_WEB_ORIGIN__: webOrigin,
    __NADRI_PRIVACY_EMAIL__: privacyEmail,
  };
  if (signingKey) {
    const keys = [
      createPublicKey(signingKey),
      ...values.trust.map((file) => createPublicKey(readFileSync(file))),
    ];
    const publicKeys = keys.map((key) => key.export({ type: 'spki', format: 'der' }).toString('base64'));
    definitions.__NADRI_UPDATE_FEED__ = { url: values.feed, publicKeys };
  }
  return Object.fromEntries(
    Object.entries(definitions).map(([name, value]) => [name, JSON.stringify(value)]),
  );
}

/** Copies what the host loads at run time, with all that it needs, in the versions installed here. */
function copyPackages({ outputs }) {
  const imported = Object.values(outputs)
    .flatMap(({ imports }) => imports)
    .filter(({ path, external }) => external && !isBuiltin(path))
    .map(({ path }) => /^(@[^/]+\/)?[^/]+/.exec(path)[0]);
  // Some of these are found by name only when they are needed.
  const platform = join(root, 'packages/desktop-platform');
  const named = Object.keys(readJson(join(platform, 'package.json')).dependencies);
  const copied = new Set();
  const copy = (name, from, isOptional) => {
    const source = findPackage(name, from);
    if (!source && isOptional) return;
    if (!source) fail(`The package ${name} is not installed.`);
    if (copied.has(source)) return;
    copied.add(source);
    const place = relative(root, source);
    if (!place.startsWith('node_modules')) fail(`${place} would not be found in the installation.`);
    cpSync(source, join(folder, place), {
      recursive: true,
      filter: (path) => path === source || basename(path) !== 'node_modules',
    });
    const { dependencies = {}, optionalDependencies = {} } = readJson(join(source, 'package.json'));
    for (const each of Object.keys({ ...dependencies, ...optionalDependencies }))
      copy(each, source, each in optionalDependencies);
  };
  for (const name of new Set([...imported, ...named])) copy(name, platform, false);
}

/** As Node does: the nearest folder above that has it. */
function findPackage(name, from) {
  for (let place = from; place.startsWith(root); place = dirname(place)) {
    const found = join(place, 'node_modules', name);
    if (existsSync(found)) return found;
  }
  return null;
}

async function writeFeed() {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(archive)) hash.update(chunk);
  const file = { url: basename(archive), size: statSync(archive).size, sha512: hash.digest('base64') };
  const feed = Buffer.from(
    JSON.stringify({
      product: 'nadri-desktop',
      channel: 'latest',
      version,
      releaseNotes: values.notes && readFileSync(values.notes, 'utf8').trim(),
      files: { [`${process.platform}-${process.arch}`]: file },
    }),
  );
  writeFileSync(join(output, 'latest.json'), feed);
  writeFileSync(join(output, 'latest.json.sig'), `${sign(null, feed, signingKey).toString('base64')}\n`);
}

function readJson(path) {
  return JSON.parse(readFileSync(path, 'utf8'));
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
