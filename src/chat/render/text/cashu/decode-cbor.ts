const utf8 = new TextDecoder();
/** Ecash tokens have four levels, but malicious data could have as many as it has bytes. */
const MAX_DEPTH = 32;

/** Decodes the first item, supporting the subset of CBOR (RFC 8949) that ecash tokens use. Throws for anything else. */
export function decodeCbor(bytes: Uint8Array): unknown {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let at = 0;

  const readArgument = (info: number): number => {
    if (info < 24) return info;
    if (info > 27) throw new Error('cbor: unsupported length encoding');
    const start = at;
    at += 2 ** (info - 24);
    if (info === 24) return view.getUint8(start);
    if (info === 25) return view.getUint16(start);
    if (info === 26) return view.getUint32(start);
    const value = Number(view.getBigUint64(start));
    if (!Number.isSafeInteger(value)) throw new Error('cbor: integer too large');
    return value;
  };

  const readBytes = (length: number, what: string): Uint8Array => {
    if (length > bytes.length - at) throw new Error(`cbor: truncated ${what} string`);
    at += length;
    return bytes.subarray(at - length, at);
  };

  const readList = <Item>(length: number, readOne: () => Item): Item[] => {
    const items: Item[] = [];
    while (items.length < length) items.push(readOne());
    return items;
  };

  const readItem = (depth: number): unknown => {
    if (at >= bytes.length) throw new Error('cbor: unexpected end of input');
    if (depth > MAX_DEPTH) throw new Error('cbor: nested too deeply');
    const initial = view.getUint8(at++);
    const type = initial >> 5;
    if (type === 7) return simpleValue(initial & 31);
    const argument = readArgument(initial & 31);
    const readInner = () => readItem(depth + 1);
    switch (type) {
      case 0:
        return argument;
      case 1:
        return -1 - argument;
      case 2:
        return readBytes(argument, 'byte');
      case 3:
        return utf8.decode(readBytes(argument, 'text'));
      case 4:
        return readList(argument, readInner);
      case 5: {
        const pairs = readList(argument, () => [readInner(), readInner()] as const);
        return Object.fromEntries(pairs.filter(([key]) => typeof key === 'string'));
      }
      default:
        throw new Error('cbor: unsupported major type');
    }
  };
  return readItem(0);
}

function simpleValue(info: number): boolean | null {
  if (info === 20 || info === 21) return info === 21;
  if (info === 22 || info === 23) return null;
  throw new Error('cbor: unsupported simple value');
}
