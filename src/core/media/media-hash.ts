// Media servers name a file by the SHA-256 of its bytes, so an address can tell what it will serve.
import { bytesToHex } from '@noble/hashes/utils.js';
import { BoundedMap } from '../bounded-map.ts';
import { parseUrl } from '../urls/parse-url.ts';

const HASH_AT_END = /(?:^|[^0-9a-f])([0-9a-f]{64})(?:\.[a-z0-9]{1,8})?$/i;

const known = new BoundedMap<string, string | undefined>(4_096);

/** The hash that an address names, also one that leads there through a proxy. */
export const mediaHashOfUrl = (url: string): string | undefined => known.recall(url, () => findHash(url));

export const forgetMediaHashes = (): void => known.clear();

export const sha256Hex = async (bytes: BufferSource): Promise<string> =>
  bytesToHex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)));

function findHash(text: string): string | undefined {
  let url = parseUrl(text);
  while (url?.protocol === 'https:' || url?.protocol === 'http:') {
    const hash = HASH_AT_END.exec(url.pathname)?.[1];
    if (hash) return hash.toLowerCase();
    const proxied = [...url.searchParams.values()].find((value) => /^https?:\/\//i.test(value));
    url = proxied === undefined ? undefined : parseUrl(proxied);
  }
  return undefined;
}
