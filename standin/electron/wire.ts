// Values on their way between processes and script worlds: JSON, with marks for what JSON can't say.

/** Turns what only the two ends understand (functions, promises) into a marked value, and back. */
export interface Codec {
  /**
   * Asked before the rules for plain values, in nested ones too; undefined leaves the value to
   * those rules. A returned mark isn't packed again, so its content must be fit for JSON already.
   */
  pack(value: unknown): { $: string; value: unknown } | undefined;
  unpack(kind: string, value: unknown): unknown;
}

const plain: Codec = {
  pack: value => {
    // JSON would silently drop functions and symbols and turn a promise into an empty object, so
    // the sender fails here instead.
    if (typeof value === 'function' || typeof value === 'symbol' || value instanceof Promise) {
      throw new Error('An object could not be cloned.');
    }
    return undefined;
  },
  unpack: kind => {
    throw new Error(`Unknown kind of value: ${kind}`);
  },
};

function packed(value: unknown, codec: Codec): unknown {
  // JSON leaves out undefined members and writes null for undefined items of an array.
  if (value === undefined) return { $: 'undefined' };
  const special = codec.pack(value);
  if (special) return special;
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(item => packed(item, codec));
  if (value instanceof Date) return { $: 'date', value: value.getTime() };
  // Name and stack are lost: a TypeError arrives as a plain Error.
  if (value instanceof Error) return { $: 'error', value: value.message };
  if (value instanceof Uint8Array) return { $: 'bytes', value: [...value] };
  const members = Object.entries(value).map(([name, member]) => [name, packed(member, codec)]);
  // An object with a `$` of its own would pass for a mark, so its members travel as pairs: { $: 1
  // } becomes { $: 'object', value: [['$', 1]] }.
  return '$' in value ? { $: 'object', value: members } : Object.fromEntries(members);
}

function unpacked(value: unknown, codec: Codec): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(item => unpacked(item, codec));
  if (!('$' in value)) {
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, unpacked(member, codec)]));
  }
  const marked = value as unknown as { $: string; value: never };
  switch (marked.$) {
    case 'undefined':
      return undefined;
    case 'date':
      return new Date(marked.value);
    case 'error':
      return new Error(marked.value);
    case 'bytes':
      return Uint8Array.from(marked.value);
    case 'object':
      return Object.fromEntries(
        (marked.value as [string, unknown][]).map(([name, member]) => [name, unpacked(member, codec)]),
      );
    default:
      // Other kinds come from the sender's codec, so both ends need codecs that match.
      return codec.unpack(marked.$, marked.value);
  }
}

export const toWire = (value: unknown, codec = plain) => JSON.stringify(packed(value, codec));
export const fromWire = (text: string, codec = plain) => unpacked(JSON.parse(text), codec);
