// Reads the answers of media servers to an upload.
import { number, object, text, valueOf } from '#src/core/shapes.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

/** A message's description of a file: pairs in the order of its `imeta` entries, with the URL first. */
export type BlossomUploadTags = [key: string, value: string][];

export class BlossomRequestError extends Error {
  readonly status: number;
  constructor(status: number, reason: string) {
    super(`Blossom request failed (${status}): ${reason}`);
    this.status = status;
  }
}

const DESCRIPTOR = object({ url: text, sha256: text, size: number });

/** `originalHash`: hash of the uploaded bytes. */
export async function readBlossomUploadReply(response: Response, originalHash: string): Promise<BlossomUploadTags> {
  const body = await response.text();
  if (!response.ok) throw new BlossomRequestError(response.status, response.headers.get('x-reason') ?? body);
  let reply: Record<string, unknown>;
  try {
    reply = JSON.parse(body) as Record<string, unknown>;
  } catch {
    throw new Error(`Blossom server returned non-JSON response: ${body}`);
  }
  const blob = valueOf(DESCRIPTOR, reply);
  if (!blob) throw new Error('Blossom server returned no description of the file');
  const nip94 = readPairs(reply['nip94']);
  if (nip94.length > 0) {
    const url = nip94.find(([key]) => key === 'url')?.[1] ?? blob.url;
    return [['url', url], ...nip94.filter(([key]) => key !== 'url')];
  }
  const tags: BlossomUploadTags = [
    ['url', blob.url],
    ['x', blob.sha256],
    ['ox', originalHash],
    ['size', String(blob.size)],
  ];
  const { dim, type } = reply;
  if (typeof dim === 'string' && /^\d+x\d+$/.test(dim)) tags.push(['dim', dim]);
  if (typeof type === 'string' && type) tags.push(['m', type]);
  return tags;
}

/** Empty if it isn't a list of string pairs. */
function readPairs(value: unknown): BlossomUploadTags {
  if (!Array.isArray(value)) return [];
  const pairs = value.filter(
    (pair): pair is string[] => Array.isArray(pair) && pair.every((part) => typeof part === 'string'),
  );
  if (pairs.length !== value.length) return [];
  return pairs.flatMap(([key, entry]) => (key !== undefined && entry !== undefined ? [[key, entry]] : []));
}

/** Corrects the URL: it gets the server's public address and the extension of the file name. */
export function finishBlobUrl(
  [first, ...others]: BlossomUploadTags,
  fileName: string,
  server: string,
): BlossomUploadTags {
  if (!first) return others;
  return [[first[0], appendExtensionIfMissing(publicBlobUrl(first[1], server), fileExtensionOf(fileName))], ...others];
}

/** Behind a proxy, many servers only know their internal address. Some return "https://https//host/…". */
export function publicBlobUrl(address: string, server: string): string {
  const fixed = address.replace(/^https?:\/\/(https?):?\/\//i, (_, scheme: string) => `${scheme.toLowerCase()}://`);
  const url = parseUrl(fixed);
  // All servers have their files at the root (BUD-01).
  return url?.protocol === 'http:' ? new URL(`/${url.pathname.split('/').at(-1)}`, server).href : fixed;
}

/** Includes the dot. A dot at the start of a name doesn't begin an extension. */
const fileExtensionOf = (name: string): string =>
  name.lastIndexOf('.') > 0 ? name.slice(name.lastIndexOf('.')).toLowerCase() : '';

function appendExtensionIfMissing(address: string, extension: string): string {
  const url = extension ? parseUrl(address) : undefined;
  if (!url || url.pathname.split('/').at(-1)?.includes('.')) return address;
  url.pathname += extension;
  return url.href;
}
