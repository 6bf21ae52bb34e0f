/*
 * Checks the frame format by packing values and unpacking them again, and by feeding the unpacker
 * damaged or handmade frames.
 */
import { expect, test } from 'vitest';
import { packFrame, unpackFrame } from './frames';

const travel = (value: unknown) => unpackFrame(packFrame(value));

test.each([
  ['texts and numbers', ['привет', 1.5, true, null]],
  ['what JSON cannot say', [undefined, Number.NaN, Number.NEGATIVE_INFINITY, new Date(1_700_000_000_000)]],
  [
    'bytes of several kinds',
    { a: new Uint8Array([1, 2]), b: new Float32Array([0.5]), c: new ArrayBuffer(3) },
  ],
  ['fields that look like our marks', { $: ['undefined'], nested: [{ $: 'x', bytes: new Uint8Array([7]) }] }],
  ['an empty list', []],
])('%s arrive as they were sent', (_name, value) => {
  expect(travel(value)).toEqual(value);
});

test('received bytes share no memory with others, and a buffer arrives as plain bytes', () => {
  const [first, second] = travel([Buffer.from('ab'), new Uint8Array([9])]) as Uint8Array[];
  expect(first).toEqual(new Uint8Array([97, 98]));
  // A small Buffer may be a view into a larger shared pool; a length of 2 shows that only its own
  // bytes came through.
  expect(first?.buffer.byteLength).toBe(2);
  expect(second?.buffer).not.toBe(first?.buffer);
});

test('a field named __proto__ changes no prototype', () => {
  // JSON.parse makes __proto__ an own key, whereas an object literal would set the prototype and
  // test nothing.
  const value = travel(JSON.parse('{"__proto__":{"admin":true},"list":[]}')) as { admin?: boolean };
  expect(value.admin).toBeUndefined();
  expect(Object.getPrototypeOf(value)).toBe(Object.prototype);
});

test.each([
  ['cut short', packFrame([new Uint8Array(10)]).slice(0, -1)],
  ['with an unknown kind of value', packFrameText('{"$":["constructor",0]}')],
])('a frame %s is refused', (_name, frame) => {
  expect(() => unpackFrame(frame)).toThrow();
});

test('what cannot travel is refused where it is sent', () => {
  expect(() => packFrame({ run: () => 1 })).toThrow(TypeError);
});

function packFrameText(json: string): Uint8Array {
  // Counts characters as bytes, so the text must be plain ASCII.
  const frame = new Uint8Array(4 + json.length);
  new DataView(frame.buffer).setUint32(0, json.length);
  frame.set(new TextEncoder().encode(json), 4);
  return frame;
}
