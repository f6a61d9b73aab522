// Object URLs of attachments that were decrypted or uploaded here, so that scrolling back doesn't decrypt them again.
import type { AttachmentEncryption } from '../contracts/media.ts';
import type { Release } from '../contracts/release.ts';
import { createQueue } from '../create-queue.ts';
import { registerExitReset } from '../exit-resets.ts';
import { Listeners } from '../listeners.ts';
import { openAttachment } from './attachment-crypto.ts';
import { fetchAttachment, type AttachmentFetchOptions } from './attachment-download.ts';
import { REVOKE_DELAY_MS } from './media-cache.ts';
import { safeBlobType } from './safe-blob-type.ts';

const ATTACHMENT_BLOB_BUDGET = 192 * 2 ** 20;
/** Large files are in memory twice while they are decrypted, so only a few are opened concurrently. */
const openInTurn = createQueue(3);

type Encryption = Pick<AttachmentEncryption, 'key' | 'nonce' | 'ox'>;

interface OpenOptions extends AttachmentFetchOptions {
  /** Other URLs of the encrypted file. */
  readonly alternates?: readonly string[];
}

/** A file that is being opened, shared by all concurrent callers. */
interface Opening {
  readonly status: 'opening';
  readonly url: Promise<string>;
  /** Cancels the download, because nobody waits for it any more or the file must go. */
  readonly abandon: () => void;
  readonly progress: Listeners<[fraction: number]>;
  waiting: number;
}
interface Opened {
  readonly status: 'opened';
  readonly url: string;
  readonly bytes: number;
}

/** Least recently used first. */
const attachments = new Map<string, Opening | Opened>();

/** Clears the URLs when the account logs out or is switched. */
export const startAttachmentUrls = (): Release => registerExitReset('attachment urls', clearAttachmentUrlCache);

/** Fetches, decrypts and verifies a file. Concurrent calls share one download. */
export async function openEncryptedAttachment(
  url: string,
  encryption: Encryption,
  mimeType: string | undefined,
  options: OpenOptions = {},
): Promise<string> {
  const key = keyOf(url, encryption);
  const known = touch(key);
  if (known?.status === 'opened') return known.url;
  const opening = known ?? startOpening(key, url, encryption, mimeType, options);
  return waitFor(opening, options);
}

/** The object URL of a file that is already open. */
export function cachedAttachmentUrl(url: string, encryption?: Encryption): string | undefined {
  const entry = touch(keyOf(url, encryption));
  return entry?.status === 'opened' ? entry.url : undefined;
}

/** Registers a file that this device has just uploaded, so that it needn't be downloaded. */
export function rememberAttachmentBlob(url: string, encryption: Encryption | undefined, blob: Blob): void {
  keep(keyOf(url, encryption), blob);
}

/** Drops a file in all its forms, for example because its message was removed. */
export function evictAttachmentUrlsFor(url: string): void {
  for (const key of attachments.keys()) if (key.startsWith(`${url}\n`)) drop(key);
}

export function clearAttachmentUrlCache(): void {
  for (const key of attachments.keys()) drop(key);
}

const keyOf = (url: string, encryption?: Encryption): string =>
  encryption ? `${url}\n${encryption.key}\n${encryption.nonce}` : `${url}\nplain`;

function touch(key: string): Opening | Opened | undefined {
  const entry = attachments.get(key);
  if (!entry) return undefined;
  attachments.delete(key);
  attachments.set(key, entry);
  return entry;
}

function startOpening(
  key: string,
  url: string,
  encryption: Encryption,
  mimeType: string | undefined,
  { alternates = [], maxBytes }: OpenOptions,
): Opening {
  const abort = new AbortController();
  const progress = new Listeners<[fraction: number]>();
  const open = async () => {
    abort.signal.throwIfAborted();
    const plain = await fetchAttachment([url, ...alternates], (bytes) => openAttachment(bytes, encryption), {
      maxBytes,
      signal: abort.signal,
      onProgress: (fraction) => progress.notify(fraction),
    });
    // The file was dropped meanwhile, so the waiting callers get an error.
    abort.signal.throwIfAborted();
    return keep(key, new Blob([plain], { type: safeBlobType(mimeType) }));
  };
  // The next caller must not join a download that has ended without a file.
  const forget = () => {
    if (attachments.get(key) === opening) attachments.delete(key);
  };
  const opening: Opening = {
    status: 'opening',
    url: openInTurn(open).catch((error: unknown) => {
      forget();
      throw error;
    }),
    abandon() {
      forget();
      abort.abort();
    },
    progress,
    waiting: 0,
  };
  attachments.set(key, opening);
  return opening;
}

/** A caller that aborts leaves the download to the others; when the last one leaves, it is cancelled. */
async function waitFor(opening: Opening, { signal, onProgress }: OpenOptions): Promise<string> {
  opening.waiting++;
  const stopReporting = onProgress && opening.progress.subscribe(onProgress);
  let giveUp = () => {};
  const givenUp = new Promise<never>((_, reject) => {
    giveUp = () => reject(signal?.reason);
  });
  try {
    if (signal?.aborted) giveUp();
    signal?.addEventListener('abort', giveUp);
    return await Promise.race([givenUp, opening.url]);
  } finally {
    signal?.removeEventListener('abort', giveUp);
    stopReporting?.();
    if (--opening.waiting === 0) opening.abandon();
  }
}

function keep(key: string, blob: Blob): string {
  const known = attachments.get(key);
  if (known?.status === 'opened') return known.url;
  const url = URL.createObjectURL(blob);
  attachments.delete(key);
  attachments.set(key, { status: 'opened', url, bytes: blob.size });
  const opened = [...attachments].flatMap(([other, entry]) => (entry.status === 'opened' ? [{ other, entry }] : []));
  let total = opened.reduce((sum, { entry }) => sum + entry.bytes, 0);
  for (const { other, entry } of opened) {
    if (total <= ATTACHMENT_BLOB_BUDGET || other === key) break;
    attachments.delete(other);
    total -= entry.bytes;
    setTimeout(() => URL.revokeObjectURL(entry.url), REVOKE_DELAY_MS);
  }
  return url;
}

function drop(key: string): void {
  const entry = attachments.get(key);
  attachments.delete(key);
  if (entry?.status === 'opened') URL.revokeObjectURL(entry.url);
  else entry?.abandon();
}
