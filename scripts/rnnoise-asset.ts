/*
 * Gives the default export of a virtual module as the address of the WebAssembly. The resolver
 * marks the id with a leading zero byte and the loader answers only to that marked id: with a data
 * URL while serving, with an emitted asset in a build.
 */
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';

const ID = 'virtual:rnnoise-wasm-url';

function readModule(): Buffer {
  const script = fileURLToPath(import.meta.resolve('@shiguredo/rnnoise-wasm'));
  const text = /"(AGFzbQ[^"]+)"/.exec(readFileSync(script, 'utf8'))?.[1];
  if (!text) throw new Error('The noise suppression package no longer holds its WebAssembly as text');
  return Buffer.from(text, 'base64');
}

/** The package holds its WebAssembly as text within a script. The pages load it as a file, when they need it. */
export function rnnoiseAsset(): Plugin {
  let isBuild = false;
  return {
    name: 'rnnoise-asset',
    configResolved(config) {
      isBuild = config.command === 'build';
    },
    resolveId: (id) => (id === ID ? `\0${ID}` : undefined),
    load(id) {
      if (id !== `\0${ID}`) return undefined;
      if (!isBuild) {
        return `export default "data:application/wasm;base64,${readModule().toString('base64')}"`;
      }
      // The name of the output is not settled yet: Rollup replaces the reference below with the
      // asset's final address.
      const file = this.emitFile({ type: 'asset', name: 'rnnoise.wasm', source: readModule() });
      return `export default import.meta.ROLLUP_FILE_URL_${file}`;
    },
  };
}
