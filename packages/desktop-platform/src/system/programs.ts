import { spawn } from 'node:child_process';

export interface ProgramResult {
  /** null when the program was ended by a signal. */
  code: number | null;
  stdout: string;
  stderr: string;
}

/** Runs a program without a shell; rejects when it can't be started. */
export function runProgram(
  program: string,
  args: readonly string[],
  options: { signal?: AbortSignal } = {},
): Promise<ProgramResult> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], signal: options.signal });
    const output = { stdout: '', stderr: '' };
    for (const name of ['stdout', 'stderr'] as const)
      child[name].setEncoding('utf8').on('data', (text: string) => {
        output[name] += text;
      });
    child.on('error', reject);
    child.on('close', (code) => resolve({ code, ...output }));
  });
}
