// A thin wrapper around the compiled secp256k1 library. Strings are written directly to its memory, without allocations
// per event.
import moduleUrl from './secp256k1/secp256k1.wasm?url';
import type { SignatureEngine } from './types.ts';

/** See `secp256k1.c`. All arguments except lengths are memory addresses. */
interface Exports {
  readonly memory: WebAssembly.Memory;
  readonly allocate: (bytes: number) => number;
  readonly start: (seed: number) => number;
  readonly parseKey: (parsedKey: number, pubkey: number) => number;
  readonly verify: (sig: number, hash: number, parsedKey: number) => number;
  readonly createKeypair: (keypair: number, secretKey: number) => number;
  readonly publicKey: (pubkey: number, keypair: number) => number;
  readonly sign: (sig: number, hash: number, keypair: number, randomness: number) => number;
  readonly startHash: (hasher: number) => void;
  readonly addToHash: (hasher: number, data: number, length: number) => void;
  readonly endHash: (hasher: number, hash: number) => void;
}

const PARSED_KEY_BYTES = 64;
const KEYPAIR_BYTES = 96;
const HASHER_BYTES = 104;
const HASH_BLOCK_BYTES = 64;
const INNER_PAD = 0x36;
const OUTER_PAD = 0x5c;
/** Parsing a key costs a tenth of a verification, and most events come from few authors. */
const KEPT_KEYS = 256;
/** The module's memory doesn't grow, so longer texts are hashed in pieces. */
const TEXT_BYTES = 0x1_0000;

export async function openSecp256k1(binary?: BufferSource): Promise<SignatureEngine> {
  const { instance } = await WebAssembly.instantiate(binary ?? (await fetchModule()));
  const lib = instance.exports as unknown as Exports;
  const memory = new Uint8Array(lib.memory.buffer);

  const sig = lib.allocate(64);
  const hash = lib.allocate(32);
  const key = lib.allocate(32);
  const randomness = lib.allocate(32);
  memory.set(crypto.getRandomValues(new Uint8Array(32)), randomness);
  if (lib.start(randomness) !== 1) fail('does not start');
  const keypair = lib.allocate(KEYPAIR_BYTES);
  const parsedKey = lib.allocate(PARSED_KEY_BYTES);
  const hasher = lib.allocate(HASHER_BYTES);
  const text = lib.allocate(TEXT_BYTES);
  const textBytes = memory.subarray(text, text + TEXT_BYTES);
  const utf8 = new TextEncoder();

  const keptKeys = lib.allocate(PARSED_KEY_BYTES * KEPT_KEYS);
  const addressOfKey = new Map<string, number>();

  /** The address of the parsed public key; 0 when the key is invalid. */
  function parseKey(pubkey: string): number {
    const kept = addressOfKey.get(pubkey);
    if (kept) return kept;
    if (!readHex(pubkey, 32, memory, key) || lib.parseKey(parsedKey, key) !== 1) return 0;
    let address = keptKeys + addressOfKey.size * PARSED_KEY_BYTES;
    const [oldest] = addressOfKey;
    if (oldest && addressOfKey.size === KEPT_KEYS) {
      address = oldest[1];
      addressOfKey.delete(oldest[0]);
    }
    memory.copyWithin(address, parsedKey, parsedKey + PARSED_KEY_BYTES);
    addressOfKey.set(pubkey, address);
    return address;
  }

  /**
   * Runs `work` with the key pair of a secret key, and then erases the key from memory. Returns false when the key is
   * invalid or `work` fails.
   */
  function withKeypair(secretKey: Uint8Array, work: () => number): boolean {
    if (secretKey.length !== 32) return false;
    memory.set(secretKey, key);
    const isCreated = lib.createKeypair(keypair, key) === 1;
    memory.fill(0, key, key + 32);
    const isDone = isCreated && work() === 1;
    memory.fill(0, keypair, keypair + KEYPAIR_BYTES);
    return isDone;
  }

  /** Starts the hasher with one of the two blocks that HMAC derives from a key. */
  function startKeyed(secret: Uint8Array, pad: number): void {
    textBytes.fill(pad, 0, HASH_BLOCK_BYTES);
    for (let i = 0; i < secret.length; i++) textBytes[i]! ^= secret[i]!;
    lib.startHash(hasher);
    lib.addToHash(hasher, text, HASH_BLOCK_BYTES);
    textBytes.fill(0, 0, HASH_BLOCK_BYTES);
  }

  const statesOfKeys = new WeakMap<Uint8Array, readonly [inner: Uint8Array, outer: Uint8Array]>();

  /** The hasher's states after each of a key's two blocks, cached by key. */
  function keyedStates(secret: Uint8Array) {
    const kept = statesOfKeys.get(secret);
    if (kept) return kept;
    const stateBehind = (pad: number) => {
      startKeyed(secret, pad);
      return memory.slice(hasher, hasher + HASHER_BYTES);
    };
    const states = [stateBehind(INNER_PAD), stateBehind(OUTER_PAD)] as const;
    statesOfKeys.set(secret, states);
    return states;
  }

  return {
    hmac(secret, message, comesOnce = false) {
      if (secret.length > HASH_BLOCK_BYTES) fail('takes only short keys');
      const states = comesOnce ? undefined : keyedStates(secret);
      if (states) memory.set(states[0], hasher);
      else startKeyed(secret, INNER_PAD);
      for (let at = 0; at < message.length; at += TEXT_BYTES) {
        const part = message.length > TEXT_BYTES ? message.subarray(at, at + TEXT_BYTES) : message;
        textBytes.set(part);
        lib.addToHash(hasher, text, part.length);
      }
      lib.endHash(hasher, hash);
      if (states) memory.set(states[1], hasher);
      else startKeyed(secret, OUTER_PAD);
      lib.addToHash(hasher, hash, 32);
      lib.endHash(hasher, hash);
      return memory.slice(hash, hash + 32);
    },

    verify(triple) {
      const author = parseKey(triple.pubkey);
      return (
        author !== 0 &&
        readHex(triple.sig, 64, memory, sig) &&
        readHex(triple.id, 32, memory, hash) &&
        lib.verify(sig, hash, author) === 1
      );
    },

    sign(job) {
      if (!readHex(job.hash, 32, memory, hash)) return null;
      memory.set(crypto.getRandomValues(new Uint8Array(32)), randomness);
      const isSigned = withKeypair(job.sk, () => lib.sign(sig, hash, keypair, randomness));
      return isSigned ? writeHex(memory, sig, 64) : null;
    },

    publicKey(sk) {
      const isKey = withKeypair(sk, () => lib.publicKey(key, keypair));
      return isKey ? writeHex(memory, key, 32) : null;
    },

    isPublicKey: (hex) => readHex(hex, 32, memory, key) && lib.parseKey(parsedKey, key) === 1,

    hashOf(content) {
      lib.startHash(hasher);
      for (let at = 0; at < content.length;) {
        // Some browsers copy the whole string first, so they get one piece at a time. Half a surrogate pair at its end
        // no longer fits into the buffer, and the next piece begins with the whole pair.
        const { read, written } = utf8.encodeInto(content.slice(at, at + TEXT_BYTES), textBytes);
        lib.addToHash(hasher, text, written);
        at += read;
      }
      lib.endHash(hasher, hash);
      return writeHex(memory, hash, 32);
    },
  };
}

async function fetchModule(): Promise<ArrayBuffer> {
  const response = await fetch(moduleUrl);
  if (!response.ok) throw new Error(`secp256k1: ${response.status}`);
  return response.arrayBuffer();
}

function fail(what: string): never {
  throw new Error(`secp256k1 ${what}`);
}

const NO_DIGIT = 0xff;
const HEX_DIGITS = '0123456789abcdef';
const DIGIT_VALUES = new Uint8Array(128).fill(NO_DIGIT);
for (let value = 0; value < 16; value++) {
  DIGIT_VALUES[HEX_DIGITS.charCodeAt(value)] = value;
  DIGIT_VALUES[HEX_DIGITS.toUpperCase().charCodeAt(value)] = value;
}
const HEX_BYTES = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));

/** Writes exactly `bytes` bytes to `address`. Returns false when the text has another length or isn't hex. */
function readHex(hex: string, bytes: number, memory: Uint8Array, address: number): boolean {
  if (hex.length !== bytes * 2) return false;
  for (let i = 0; i < bytes; i++) {
    const high = DIGIT_VALUES[hex.charCodeAt(i * 2)] ?? NO_DIGIT;
    const low = DIGIT_VALUES[hex.charCodeAt(i * 2 + 1)] ?? NO_DIGIT;
    if (high === NO_DIGIT || low === NO_DIGIT) return false;
    memory[address + i] = (high << 4) | low;
  }
  return true;
}

function writeHex(memory: Uint8Array, address: number, bytes: number): string {
  let hex = '';
  for (let i = 0; i < bytes; i++) hex += HEX_BYTES[memory[address + i]!];
  return hex;
}
