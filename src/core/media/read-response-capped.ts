import { sleep } from '../clock.ts';

/** The file exceeds the caller's limit, or its server sends more than it declared. */
export class FileTooLargeError extends Error {
  override readonly name = 'FileTooLargeError';
  readonly byteSize: number;

  constructor(byteSize: number) {
    super(`encrypted attachment is too large to decrypt: ${byteSize} bytes`);
    this.byteSize = byteSize;
  }
}

/** A server that sends nothing for this long is given up, however long the whole download may take. */
const SILENCE_LIMIT_MS = 30_000;

/** The server's answer; undefined when the server stays silent. */
export async function hear<Answer>(answer: Promise<Answer>): Promise<Answer | void> {
  const isHeard = new AbortController();
  return Promise.race([answer, sleep(SILENCE_LIMIT_MS, isHeard.signal)]).finally(() => isHeard.abort());
}

/** Reads the whole body, as long as it stays within `maxBytes` and within what the server declared. */
export async function readResponseCapped(
  response: Response,
  maxBytes: number,
  onProgress?: (fraction: number) => void,
): Promise<Uint8Array<ArrayBuffer>> {
  const declared = declaredLength(response);
  if (declared !== undefined && declared > maxBytes) {
    await response.body?.cancel();
    throw new FileTooLargeError(declared);
  }
  if (!response.body) {
    const bytes = new Uint8Array(await response.arrayBuffer());
    if (bytes.length > maxBytes) throw new FileTooLargeError(bytes.length);
    return bytes;
  }

  const reader = response.body.getReader();
  const limit = declared ?? maxBytes;
  // With a known length the bytes are written in place, without a second copy of the file.
  const whole = declared === undefined ? undefined : new Uint8Array(declared);
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let received = 0;
  for (;;) {
    const part = await hear(reader.read());
    if (!part) {
      void reader.cancel();
      throw new Error('attachment fetch failed: silence');
    }
    const { done, value } = part;
    if (done) break;
    if (received + value.length > limit) {
      await reader.cancel();
      throw new FileTooLargeError(received + value.length);
    }
    if (whole) whole.set(value, received);
    else chunks.push(value);
    received += value.length;
    if (declared) onProgress?.(received / declared);
  }
  return whole ? whole.subarray(0, received) : new Uint8Array(await new Blob(chunks).arrayBuffer());
}

function declaredLength(response: Response): number | undefined {
  const header = response.headers.get('content-length');
  const length = header === null || header.trim() === '' ? Number.NaN : Number(header);
  return Number.isInteger(length) && length >= 0 ? length : undefined;
}
