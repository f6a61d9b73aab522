import { sha256OfBlob } from '#src/core/media/blob-hash.ts';
import { hear } from '#src/core/media/read-response-capped.ts';
import type { ReleaseAsset } from '#src/shell/updates/app-releases.ts';

/** The server has sent a different file than the one that was announced. */
export class HashMismatchError extends Error {
  override readonly name = 'HashMismatchError';
  readonly expected: string;
  readonly actual: string;

  constructor(expected: string, actual: string) {
    super(`sha256 mismatch: expected ${expected}, got ${actual}`);
    this.expected = expected;
    this.actual = actual;
  }
}

/** Rejects unless the file matches its announced hash. `onProgress` receives the downloaded fraction, from 0 to 1. */
export async function downloadChecked(
  { hash, size, url }: Pick<ReleaseAsset, 'hash' | 'size' | 'url'>,
  onProgress: (fraction: number) => void,
): Promise<Uint8Array<ArrayBuffer>> {
  const response = await hear(fetch(url));
  if (!response?.ok || !response.body) throw new Error(`Download failed: HTTP ${response?.status ?? 'silence'}`);
  // For compressed files the server reports the compressed length, so this is only used to show the progress.
  const total = Number(response.headers.get('content-length')) || size;
  const reader = response.body.getReader();
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let received = 0;
  for (;;) {
    const part = await hear(reader.read());
    if (!part) {
      void reader.cancel();
      throw new Error('Download failed: silence');
    }
    if (part.done) break;
    chunks.push(part.value);
    received += part.value.length;
    if (total > 0) onProgress(Math.min(1, received / total));
  }
  const file = new Blob(chunks);
  const actual = await sha256OfBlob(file);
  if (actual !== hash) throw new HashMismatchError(hash, actual);
  return new Uint8Array(await file.arrayBuffer());
}
