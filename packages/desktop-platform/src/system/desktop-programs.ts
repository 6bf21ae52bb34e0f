import { spawn } from 'node:child_process';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SaveDialogOptions } from '../platform';
import { runProgram } from './programs';

/** Some openers end only with the program they opened. */
const openerTimeLimit = 3_000;
const externalProtocols = ['http:', 'https:', 'mailto:'];

export async function showSaveDialog(
  { title, defaultPath, fileType }: SaveDialogOptions,
  signal: AbortSignal,
): Promise<string | null> {
  const { code, stdout, stderr } = await runProgram(
    'zenity',
    [
      '--file-selection',
      '--save',
      '--confirm-overwrite',
      `--title=${title}`,
      `--filename=${defaultPath}`,
      ...(fileType ? [`--file-filter=${fileType.name} | *.${fileType.extension}`] : []),
    ],
    { signal },
  );
  const path = stdout.replace(/\n$/, '');
  if (code === 0 && path) return path;
  // A cancelled dialog and one that could not open end alike.
  if (code === 1 && !/cannot open display/i.test(stderr)) return null;
  throw new Error(`The save dialog could not be shown: ${stderr.trim() || `exit code ${code}`}`);
}

export function writeClipboard(text: string): Promise<void> {
  return new Promise((resolve, reject) => {
    // It stays in the background to serve the text, with its streams open: only the exit tells of success.
    const child = spawn('xclip', ['-selection', 'clipboard', '-in'], { stdio: ['pipe', 'ignore', 'ignore'] });
    child.on('error', reject);
    child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error('The clipboard is unavailable'))));
    child.stdin.on('error', () => undefined);
    child.stdin.end(text);
  });
}

/** The address in its normal form; throws unless a browser or a mail program is the one to open it. */
export function externalUrl(url: string): string {
  const { protocol, href } = new URL(url);
  if (!externalProtocols.includes(protocol)) throw new Error('Unsupported URL protocol');
  return href;
}

export async function openExternal(url: string): Promise<void> {
  const address = externalUrl(url);
  await new Promise<void>((resolve, reject) => {
    const child = spawn('xdg-open', [address], { stdio: 'ignore', detached: true });
    child.unref();
    const timer = setTimeout(resolve, openerTimeLimit);
    child.on('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error('No program opens this address'));
    });
  });
}

export async function registerUrlScheme(
  appName: string,
  scheme: string,
  command: { executable: string; args: string[] },
): Promise<boolean> {
  const fileName = `${scheme}-url-handler.desktop`;
  const type = `x-scheme-handler/${scheme}`;
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${appName}`,
    `Exec=${[command.executable, ...command.args].map(execArgument).join(' ')} %u`,
    `MimeType=${type};`,
    'NoDisplay=true',
    'Terminal=false',
  ];
  try {
    const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications');
    const path = join(folder, fileName);
    mkdirSync(folder, { recursive: true });
    writeFileSync(`${path}.tmp`, `${entry.join('\n')}\n`);
    renameSync(`${path}.tmp`, path);
    await runProgram('xdg-mime', ['default', fileName, type]);
    return (await runProgram('xdg-mime', ['query', 'default', type])).stdout.trim() === fileName;
  } catch {
    return false;
  }
}

/** Quoted for a desktop entry, which is unescaped twice: as a value, then as a command line. */
function execArgument(argument: string): string {
  if (/[\n\r]/.test(argument)) throw new Error('A command line of one line is needed');
  const literal = argument.replaceAll('%', '%%');
  // Where no desktop environment runs, "xdg-open" takes quotes for a part of the name.
  if (!/[\s"'\\<>~|&;$*?#()`]/.test(literal) && literal) return literal;
  return `"${literal.replace(/["`$\\]/g, '\\$&')}"`.replaceAll('\\', '\\\\');
}
