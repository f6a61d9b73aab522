// Media servers name a file by the SHA-256 of its bytes, so a URL can tell which bytes to expect.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { BoundedMap } from '../bounded-map.ts';
import { parseUrl } from '../urls/parse-url.ts';

const HASH_AT_END = /(?:^|[^0-9a-f])([0-9a-f]{64})(?:\.[a-z0-9]{1,8})?$/i;

const known = new BoundedMap<string, string | undefined>(4_096);

/** The hash in a URL, or in the URL that it leads to through a proxy. */
export const mediaHashOfUrl = (url: string): string | undefined => known.recall(url, () => findHash(url));

export const forgetMediaHashes = (): void => known.clear();

/** Browsers offer `crypto.subtle` only to pages served over https. */
export const sha256Hex = async (data: BufferSource): Promise<string> => {
  if (crypto.subtle) return bytesToHex(new Uint8Array(await crypto.subtle.digest('SHA-256', data)));
  const bytes = ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : data;
  return bytesToHex(sha256(new Uint8Array(bytes)));
};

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
