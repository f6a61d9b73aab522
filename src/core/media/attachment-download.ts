import { putMediaCache, readMediaCache } from './media-cache.ts';
import { mediaHashOfUrl } from './media-hash.ts';
import { FileTooLargeError, hear, readResponseCapped } from './read-response-capped.ts';

const MAX_ATTACHMENT_BYTES = 64 * 2 ** 20;
/** The limit when the user opens a large file anyway. */
export const LARGE_ATTACHMENT_BYTES = 512 * 2 ** 20;

export interface AttachmentFetchOptions {
  readonly maxBytes?: number;
  readonly signal?: AbortSignal;
  /** From 0 to 1. Not called when the server doesn't send the length. */
  readonly onProgress?: (fraction: number) => void;
}

/**
 * Fetches the stored bytes and returns what `read` makes of them. When `read` rejects the bytes of one source, the next
 * source is tried.
 */
export async function fetchAttachment<Result>(
  urls: readonly string[],
  read: (bytes: Uint8Array<ArrayBuffer>, url: string) => Promise<Result>,
  { maxBytes = MAX_ATTACHMENT_BYTES, signal, onProgress }: AttachmentFetchOptions = {},
): Promise<Result> {
  const [first = ''] = urls;
  const hash = mediaHashOfUrl(first);
  const cached = hash && (await readMediaCache(hash));
  if (cached && cached.size <= maxBytes) return read(new Uint8Array(await cached.arrayBuffer()), first);

  let failure: unknown = new Error('attachment fetch failed: no source');
  for (const url of urls) {
    try {
      const response = await hear(fetch(url, { signal }));
      if (!response?.ok) throw new Error(`attachment fetch failed: HTTP ${response?.status ?? 'silence'}`);
      const bytes = await readResponseCapped(response, maxBytes, onProgress);
      // Not awaited. The cache only takes bytes that match the hash.
      if (hash) void putMediaCache(hash, bytes, response.headers.get('content-type'));
      return await read(bytes, url);
    } catch (error) {
      if (signal?.aborted || error instanceof FileTooLargeError) throw error;
      failure = error;
    }
  }
  throw failure;
}
