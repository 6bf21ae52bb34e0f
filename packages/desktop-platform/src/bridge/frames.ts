/**
 * How values travel between host and page: the length of a JSON text, the text, then the bytes of all byte arrays.
 * Both functions also run in pages, sent there as source text, so they use nothing from outside themselves.
 */

/** Packs JSON values, `undefined`, special numbers, dates, array buffers and typed arrays. */
export function packFrame(value: unknown): Uint8Array {
  const chunks: Uint8Array[] = [];
  const pack = (item: unknown): unknown => {
    if (item === null || typeof item === 'string' || typeof item === 'boolean') return item;
    if (typeof item === 'number') return Number.isFinite(item) ? item : { $: ['number', String(item)] };
    if (item === undefined) return { $: ['undefined'] };
    if (typeof item !== 'object') throw new TypeError(`A ${typeof item} cannot be sent.`);
    if (item instanceof ArrayBuffer) {
      chunks.push(new Uint8Array(item));
      return { $: ['ArrayBuffer', item.byteLength] };
    }
    if (ArrayBuffer.isView(item)) {
      chunks.push(new Uint8Array(item.buffer, item.byteOffset, item.byteLength));
      const name = Object.prototype.toString.call(item).slice(8, -1);
      return { $: [name, item.byteLength] };
    }
    if (item instanceof Date) return { $: ['Date', item.getTime()] };
    if (Array.isArray(item)) return Array.from(item, pack);
    const packed: Record<string, unknown> = {};
    for (const [key, field] of Object.entries(item)) {
      if (field === undefined) continue;
      // Defined, not assigned: a key named __proto__ must stay an ordinary one.
      Object.defineProperty(packed, key, {
        value: pack(field),
        enumerable: true,
        configurable: true,
        writable: true,
      });
    }
    return '$' in packed ? { $: ['object', packed] } : packed;
  };
  const json = new TextEncoder().encode(JSON.stringify(pack(value)));
  const frame = new Uint8Array(chunks.reduce((size, chunk) => size + chunk.length, 4 + json.length));
  new DataView(frame.buffer).setUint32(0, json.length);
  frame.set(json, 4);
  let offset = 4 + json.length;
  for (const chunk of chunks) {
    frame.set(chunk, offset);
    offset += chunk.length;
  }
  return frame;
}

export function unpackFrame(frame: Uint8Array): unknown {
  const views: Record<string, new (bytes: ArrayBuffer) => unknown> = {
    Uint8Array,
    Uint8ClampedArray,
    Int8Array,
    Uint16Array,
    Int16Array,
    Uint32Array,
    Int32Array,
    Float32Array,
    Float64Array,
    DataView,
  };
  const jsonLength = new DataView(frame.buffer, frame.byteOffset, frame.byteLength).getUint32(0);
  let offset = 4 + jsonLength;
  const unpackFields = (item: Record<string, unknown> | unknown[]): unknown => {
    for (const [key, field] of Object.entries(item)) {
      // Entries that hold no special value stay as they are, so a key named __proto__ is never assigned.
      const value = unpack(field);
      if (value !== field) (item as Record<string, unknown>)[key] = value;
    }
    return item;
  };
  const unpack = (item: unknown): unknown => {
    if (item === null || typeof item !== 'object') return item;
    if (Array.isArray(item) || !('$' in item)) return unpackFields(item as Record<string, unknown>);
    const [kind, detail] = item.$ as [string, unknown];
    if (kind === 'undefined') return undefined;
    if (kind === 'number') return Number(detail);
    if (kind === 'Date') return new Date(detail as number);
    if (kind === 'object') return unpackFields(detail as Record<string, unknown>);
    const end = offset + (detail as number);
    if (!(end >= offset && end <= frame.byteLength)) throw new Error('The frame is cut short.');
    const bytes = new Uint8Array(end - offset);
    bytes.set(frame.subarray(offset, end));
    offset = end;
    if (kind === 'ArrayBuffer') return bytes.buffer;
    const View = Object.hasOwn(views, kind) ? views[kind] : undefined;
    if (!View) throw new Error(`Unknown kind of value: ${kind}`);
    return new View(bytes.buffer);
  };
  return unpack(JSON.parse(new TextDecoder().decode(frame.subarray(4, 4 + jsonLength))));
}
