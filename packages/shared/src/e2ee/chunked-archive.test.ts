/*
 * The archive format is written out a second time here with Node's crypto, and both versions must
 * agree. Archives from sealArchive are read by readPlaintext, and plaintexts sealed by
 * sealPlaintext are given to openArchive. The describe helper makes a consistent manifest for any
 * stored chunks, so a test can get past the digests and reach the check behind them. All tests
 * share one random key and binding.
 */
import { createCipheriv, createDecipheriv, hkdfSync, randomBytes, randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  type ArchiveBinding,
  type ArchiveManifest,
  archiveContentDigest,
  openArchive,
  sealArchive,
  verifyArchiveManifest,
} from './chunked-archive';
import { sha256 } from './roster-fixture';

const CHUNK = 262_144;
const key = randomBytes(32);
const binding: ArchiveBinding = {
  formatVersion: 3,
  purpose: 'recovery',
  userId: randomUUID(),
  version: 5,
  archiveId: randomUUID(),
};
/**
 * Spelled out by hand, not taken from the module, so that a changed field order or spacing there
 * fails the tests.
 */
const bindingText = `["nadri-history-archive",3,"recovery","${binding.userId}",5,"${binding.archiveId}"]`;

async function seal(content: unknown) {
  const stored: Buffer[] = [];
  const sealed = await sealArchive(key.toString('base64'), binding, content, async ({ index }, bytes) => {
    stored[index] = Buffer.from(bytes);
  });
  return { ...sealed, stored };
}
/**
 * The source looks chunks up by index alone and gives undefined for a missing one.
 */
const open = (manifest: ArchiveManifest, stored: Buffer[], expected = binding) =>
  openArchive(key.toString('base64'), expected, manifest, async ({ index }) => stored[index]!);

/**
 * The binding is the HKDF salt and the index is part of the info, so each chunk has its own key.
 */
const chunkKey = (index: number) =>
  Buffer.from(hkdfSync('sha256', key, bindingText, `nadri-history-chunk-key-v3\n${index}`, 32));
const chunkAad = (index: number) => Buffer.from(`${bindingText}\n${index}\n262144`);

/** Reads the plaintext by the documented format only. */
function readPlaintext(stored: Buffer[]): string {
  const chunks = stored.map((bytes, index) => {
    // A stored chunk is a 12-byte IV, the ciphertext and a 16-byte GCM tag.
    const decipher = createDecipheriv('aes-256-gcm', chunkKey(index), bytes.subarray(0, 12));
    decipher.setAAD(chunkAad(index));
    decipher.setAuthTag(bytes.subarray(-16));
    return Buffer.concat([decipher.update(bytes.subarray(12, -16)), decipher.final()]);
  });
  // Chunks are joined before decoding, because a cut may fall inside a multi-byte character.
  return Buffer.concat(chunks).toString();
}

function describe(stored: Buffer[]): ArchiveManifest {
  const chunks = stored.map((bytes, index) => ({
    index,
    ciphertextSize: bytes.length,
    digest: sha256(bytes),
  }));
  // The total digest covers bare arrays, so property names and their order don't affect it.
  const fields = chunks.map((chunk) => [chunk.index, chunk.ciphertextSize, chunk.digest]);
  const algorithm = 'aes-256-gcm-hkdf-sha256';
  const representation = 'nadri-json-records-v1';
  const totalDigest = sha256(JSON.stringify([bindingText, algorithm, representation, CHUNK, fields]));
  return { ...binding, algorithm, representation, chunkBytes: CHUNK, chunks, totalDigest };
}

/** Seals any plaintext, including ones that this system would never write. */
function sealPlaintext(plaintext: string | Buffer): Buffer[] {
  const bytes = Buffer.from(plaintext as string);
  const stored: Buffer[] = [];
  for (let start = 0; start < bytes.length; start += CHUNK) {
    const iv = randomBytes(12);
    // Until the push, stored.length is the index of the chunk being made.
    const cipher = createCipheriv('aes-256-gcm', chunkKey(stored.length), iv);
    cipher.setAAD(chunkAad(stored.length));
    stored.push(
      Buffer.concat([
        iv,
        cipher.update(bytes.subarray(start, start + CHUNK)),
        cipher.final(),
        cipher.getAuthTag(),
      ]),
    );
  }
  return stored;
}
const openPlaintext = (plaintext: string | Buffer) => {
  const stored = sealPlaintext(plaintext);
  return open(describe(stored), stored);
};

test('a small archive, byte for byte', async () => {
  // The names are written in string order, "10" before "9", although JavaScript itself would list
  // the integer-like key 9 first. An undefined property is left out, while an undefined array
  // element becomes null.
  const content = { б: [1, undefined, true], a: 'текст', gone: undefined, '10': null, '9': { z: '' } };
  const { manifest, stored, plaintextBytes, contentDigest } = await seal(content);
  const plaintext = readPlaintext(stored);
  expect(plaintext).toBe(
    [
      '["object",null]',
      '["value","10",null]',
      '["object","9"]',
      '["string","z","",true]',
      '["end"]',
      '["string","a","текст",true]',
      '["array","б"]',
      '["value",null,1]',
      '["value",null,null]',
      '["value",null,true]',
      '["end"]',
      '["end"]\n',
    ].join('\n'),
  );
  expect(manifest).toEqual(describe(stored));
  const size = Buffer.byteLength(plaintext);
  expect(plaintextBytes).toBe(size);
  // With a single chunk the chain has one link: the hashed seed, index 0, the plaintext size and
  // the plaintext's hash.
  expect(contentDigest).toBe(
    sha256(`${sha256('nadri-history-content-v3')}\n0\n${size}\n${sha256(plaintext)}`),
  );
  expect(await archiveContentDigest(content)).toBe(contentDigest);
  expect(await open(manifest, stored)).toEqual({
    '9': { z: '' },
    '10': null,
    a: 'текст',
    б: [1, null, true],
  });
});

test('a large content comes back whole, emoji across parts and chunks included', async () => {
  // The growing run of two-byte letters shifts the emoji, so that cuts fall at varying places. The
  // lone surrogate at the end has no UTF-8 form and survives only as a JSON escape.
  const texts = Array.from({ length: 300 }, (_, index) => `${'я'.repeat(index)}${'😀'.repeat(2100)}\ud83d`);
  const { manifest, stored } = await seal({ texts });
  expect(stored.length).toBeGreaterThan(4);
  expect(await open(manifest, stored)).toEqual({ texts });
});

test('a full chunk, and one byte more', async () => {
  // The fixed cost of a string record is 24 bytes and that of the enclosing array 23, which lets
  // the test hit an exact plaintext size.
  const record = '["string",null,"",true]\n'.length;
  const frame = '["array",null]\n["end"]\n'.length;
  const sizes = async (plaintextBytes: number) => {
    let rest = plaintextBytes - frame;
    const parts: string[] = [];
    while (rest > 0) {
      // A remainder between 4000 and 8000 is halved, so that no piece is shorter than the 24 fixed
      // bytes. For a full chunk, 262,121 bytes become 64 pieces of 4000, then 3060 and 3061.
      const length = rest > 2 * 4000 ? 4000 : rest > 4000 ? Math.floor(rest / 2) : rest;
      parts.push('x'.repeat(length - record));
      rest -= length;
    }
    return (await seal(parts)).stored.map((bytes) => bytes.length);
  };
  // IV and tag add 28 bytes. A full chunk is not followed by an empty one, and one byte more makes
  // a second chunk of 29.
  expect(await sizes(CHUNK)).toEqual([CHUNK + 28]);
  expect(await sizes(CHUNK + 1)).toEqual([CHUNK + 28, 29]);
});

const nested = (levels: number): unknown => {
  let value: unknown = 1;
  for (let level = 0; level < levels; level++) value = [value];
  return value;
};

test('what could not be read back is not sealed', async () => {
  const deepest = await seal(nested(64));
  expect(await open(deepest.manifest, deepest.stored)).toEqual(nested(64));
  const circle: unknown[] = [];
  circle.push(circle);
  // JSON.parse creates "__proto__" as an own property, which an object literal would not do. Plain
  // JSON would turn NaN into null, so it has to be refused, not altered.
  const contents = [
    nested(65),
    circle,
    Number.NaN,
    undefined,
    new Date(),
    new Map(),
    () => 1,
    1n,
    JSON.parse('{"__proto__":1}'),
    { ['k'.repeat(4097)]: 1 },
  ];
  for (const content of contents) await expect(seal(content)).rejects.toThrow('SECURITY_ARCHIVE_FORMAT');
});

test('malformed plaintexts are refused, whoever sealed them', async () => {
  // Names are written sorted, but the reader accepts them in another order.
  expect(await openPlaintext('["object",null]\n["value","b",1]\n["value","a",2]\n["end"]\n')).toEqual({
    b: 1,
    a: 2,
  });
  // Among these are duplicate names, names where none belong, unfinished strings and unclosed
  // containers. The line padded with 65,536 spaces is valid JSON, so only the length limit can
  // refuse it. The last entry ends in half a character after a complete line, which shows only
  // when the decoder is flushed.
  const refused = [
    '["object",null]\n["value","a",1]\n["value","a",2]\n["end"]\n',
    '["object",null]\n["value","__proto__",1]\n["end"]\n',
    '["object",null]\n["object","constructor"]\n["end"]\n["end"]\n',
    '["object",null]\n["value",null,1]\n["end"]\n',
    '["array",null]\n["value","a",1]\n["end"]\n',
    '["object",null]\n',
    '["end"]\n',
    '["value",null,1]\n["value",null,1]\n',
    '["value",null,1]',
    '["value",null,{}]\n',
    '["value","root",1]\n',
    '["string",null,"a",false]\n',
    '["array",null]\n["string",null,"a",false]\n["value",null,1]\n["end"]\n',
    `["string",null,"${'x'.repeat(4097)}",true]\n`,
    `["value",null,1${' '.repeat(65_536)}]\n`,
    '["array",null]\n'.repeat(65),
    'null\n',
    '\ufeff["value",null,1]\n',
    Buffer.from([0x5b, 0xff, 0x0a]),
    Buffer.concat([Buffer.from('["value",null,1]\n'), Buffer.of(0xd0)]),
  ];
  for (const plaintext of refused) {
    await expect(openPlaintext(plaintext), String(plaintext).slice(0, 60)).rejects.toThrow(
      'SECURITY_ARCHIVE_FORMAT',
    );
  }
  expect(({} as Record<string, unknown>).polluted).toBeUndefined();
});

test('chunks keep their place, and archives their purpose', async () => {
  // The record overhead pushes this past three chunks, so the first two are full and can trade
  // places without a size mismatch.
  const { manifest, stored } = await seal('x'.repeat(3 * CHUNK));
  const swapped = [stored[1]!, stored[0]!, ...stored.slice(2)];
  // This manifest describes the swapped order, so every digest matches and only the index in the
  // key and additional data gives it away.
  await expect(open(describe(swapped), swapped)).rejects.toThrow('SECURITY_ARCHIVE_DECRYPT');
  await expect(open(manifest, swapped)).rejects.toThrow('SECURITY_ARCHIVE_CHUNK');
  await expect(open(manifest, [])).rejects.toThrow('SECURITY_ARCHIVE_CHUNK');

  const transfer: ArchiveBinding = { ...binding, purpose: 'transfer' };
  await expect(open(manifest, stored, transfer)).rejects.toThrow('SECURITY_ARCHIVE_FORMAT');
  // The total digest was made for the recovery binding, so changing the purpose afterwards no
  // longer fits it.
  const forged = { ...describe(stored), ...transfer };
  await expect(open(forged, stored, transfer)).rejects.toThrow('SECURITY_ARCHIVE_MANIFEST');

  const changed = (change: (copy: ArchiveManifest) => void) => {
    const copy = structuredClone(manifest);
    change(copy);
    return verifyArchiveManifest(copy, binding);
  };
  // The unchanged copy must pass, or the refusals below would prove nothing.
  await changed(() => {});
  const malformed: ((copy: ArchiveManifest) => void)[] = [
    (copy) => copy.chunks.splice(1, 1),
    (copy) => copy.chunks[0]!.ciphertextSize--,
    (copy) => copy.chunks.splice(0),
    (copy) => copy.chunks.push(null as never),
  ];
  for (const change of malformed) await expect(changed(change)).rejects.toThrow('SECURITY_ARCHIVE_FORMAT');
  // The replacement is a well-formed digest, so the format check passes and the total digest has
  // to catch it.
  const otherDigest = changed((copy) => {
    copy.chunks[0]!.digest = '0'.repeat(64);
  });
  await expect(otherDigest).rejects.toThrow('SECURITY_ARCHIVE_MANIFEST');
});
