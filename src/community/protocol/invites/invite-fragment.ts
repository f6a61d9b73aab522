// The part of an invite link after the "#", which browsers never send to a server: the relays that have the bundle, and
// the token that decrypts it. Encoded as base64url of these bytes: version, flags, relays unless a flag replaces them,
// token.
import { base64urlnopad } from '@scure/base';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { DEFAULT_RELAY_CODES, DEFAULT_RELAYS } from '#src/core/config/relays.ts';
import { InviteError } from './invite-error.ts';
import { INVITE_TOKEN_BYTES } from './invite-secrets.ts';

const VERSION = 4;
/** Stands for the built-in relays, so no list follows. */
const DEFAULT_RELAYS_FLAG = 1;
const MAX_RELAYS = 3;
/** First byte of an encoded relay. Other values are codes for well-known relays. */
const SECURE_HOST = 0;
const WHOLE_URL = 255;
const SECURE_SCHEME = 'wss://';

const codes: Readonly<Record<number, string>> = DEFAULT_RELAY_CODES;

/** Only the first three relays are included. */
export function encodeInviteFragment(token: Uint8Array, relays: readonly string[]): string {
  if (token.length !== INVITE_TOKEN_BYTES) throw badFragment(`token must be ${INVITE_TOKEN_BYTES} bytes`);
  const isDefault = relays.length === DEFAULT_RELAYS.length && relays.every((url, at) => url === DEFAULT_RELAYS[at]);
  const listed = relays.slice(0, MAX_RELAYS);
  const place = isDefault ? [DEFAULT_RELAYS_FLAG] : [0, listed.length, ...listed.flatMap(encodeRelay)];
  return base64urlnopad.encode(concatBytes(Uint8Array.of(VERSION, ...place), token));
}

function encodeRelay(url: string): number[] {
  const code = Object.keys(codes).find((key) => codes[Number(key)] === url);
  if (code !== undefined) return [Number(code)];
  const isSecure = url.startsWith(SECURE_SCHEME);
  const text = utf8ToBytes(isSecure ? url.slice(SECURE_SCHEME.length) : url);
  if (text.length > 255) throw badFragment(isSecure ? 'relay host too long' : 'relay URL too long');
  return [isSecure ? SECURE_HOST : WHOLE_URL, text.length, ...text];
}

export function decodeInviteFragment(text: string): { readonly token: Uint8Array; readonly relays: readonly string[] } {
  const bytes = decodeBase64url(text.trim());
  let position = 0;
  const take = (length: number): Uint8Array => {
    if (position + length > bytes.length) throw badFragment('fragment truncated');
    return bytes.subarray(position, (position += length));
  };
  const takeByte = (): number => take(1)[0]!;
  const takeText = (): string => new TextDecoder().decode(take(takeByte()));
  const takeRelay = (): readonly string[] => {
    const first = takeByte();
    if (first === SECURE_HOST) return [SECURE_SCHEME + takeText()];
    if (first === WHOLE_URL) return [takeText()];
    const relay = codes[first];
    return relay === undefined ? [] : [relay];
  };

  const [version = 0, flags = 0] = take(2);
  if (version < VERSION) throw badFragment(`legacy invite format (version ${version})`);
  if (version > VERSION) throw badFragment(`invite format ${version} is newer than this client`);
  let relays: readonly string[] = DEFAULT_RELAYS;
  if ((flags & DEFAULT_RELAYS_FLAG) === 0) {
    const count = takeByte();
    if (count > MAX_RELAYS) throw badFragment('too many bootstrap relays');
    relays = Array.from({ length: count }, takeRelay).flat();
  }
  const token = take(INVITE_TOKEN_BYTES).slice();
  if (position < bytes.length) throw badFragment('trailing bytes in fragment');
  return { token, relays };
}

function decodeBase64url(text: string): Uint8Array {
  try {
    return base64urlnopad.decode(text);
  } catch {
    throw badFragment('fragment is not base64url');
  }
}

const badFragment = (message: string) => new InviteError('bad-fragment', message);
