// Embeds files in the exported page: downloads and decrypts them and converts them to "data:" URLs.
import { bytesToBase64 } from '#src/core/base64.ts';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { sniffImageMime } from '#src/core/media/sniff-image-mime.ts';
import { mediaSourcesFor, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { mediaUrlCandidates } from '#src/core/media/media-urls.ts';
import { openPicture } from '#src/core/media/open-picture.ts';
import { isTooLargeToDraw } from '#src/core/media/opened-pictures.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { fetchFile } from '#src/media/files/fetch-file.ts';
import type { DataUri } from './types.ts';

/** For all files of an export together. */
const EMBED_BUDGET_BYTES = 40 * 2 ** 20;
const EMBED_MAX_ASSET_BYTES = 8 * 2 ** 20;
/** Encryption adds this many bytes. */
const GCM_TAG_ALLOWANCE = 16;
/** Divisible by three, so that the base64 of the pieces can be joined without padding. */
const ENCODED_AT_ONCE = 3 * 2 ** 16;
const ANY_FILE = 'application/octet-stream';

interface AssetSource {
  readonly url: string;
  readonly encryption?: AttachmentEncryption | undefined;
  /** As stated by the sender. */
  readonly mime?: string | undefined;
}

export type EmbeddedAsset =
  | { readonly dataUri: DataUri; readonly mime: string; readonly failed: false }
  /** `failed` is only `true` for encrypted files. All others can still be loaded from their URL. */
  | { readonly dataUri?: undefined; readonly failed: boolean };

export interface MediaAccess {
  readonly servers: readonly string[];
  readonly mediaPolicy: MediaPolicy;
}

/**
 * The remaining bytes. Files are downloaded concurrently, but reserve their share in the order in which they were
 * requested.
 */
export class EmbedBudget {
  left: number;
  #turn: Promise<void> = Promise.resolve();

  constructor(bytes = EMBED_BUDGET_BYTES) {
    this.left = bytes;
  }

  /** `isNext` resolves when all earlier files have reserved their share. `leave` lets the next one proceed. */
  queue(): { readonly isNext: Promise<void>; readonly leave: () => void } {
    const isNext = this.#turn;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#turn = promise;
    return { isNext, leave: () => void isNext.then(resolve) };
  }
}

/** Only rejects when aborted. */
export async function fetchEmbeddedAsset(
  { encryption, mime: declared, url }: AssetSource,
  budget: EmbedBudget,
  { mediaPolicy, servers }: MediaAccess,
  signal: AbortSignal,
): Promise<EmbeddedAsset> {
  const { isNext, leave } = budget.queue();
  try {
    const maxBytes = () => Math.min(EMBED_MAX_ASSET_BYTES, budget.left);
    const { sources } = mediaSourcesFor(mediaUrlCandidates(url, undefined, servers), mediaPolicy);
    const file = { sources: maxBytes() > 0 ? sources : [], encryption, servers };
    const bytes = await fetchFile(file, { signal, maxBytes: maxBytes() + GCM_TAG_ALLOWANCE });
    const mime = await typeOf(bytes, declared);
    await isNext;
    if (bytes.length > maxBytes()) return { failed: encryption !== undefined };
    budget.left -= bytes.length;
    return { dataUri: await toDataUri(bytes, mime), mime, failed: false };
  } catch {
    signal.throwIfAborted();
    return { failed: encryption !== undefined };
  } finally {
    leave();
  }
}

/**
 * Browsers execute or render a file depending on its type, so only audio, video and images of a reasonable size get a
 * real one.
 */
async function typeOf(bytes: Uint8Array<ArrayBuffer>, declared: string | undefined): Promise<string> {
  const imageMime = sniffImageMime(bytes);
  if (imageMime) return (await canBeDrawn(bytes, imageMime)) ? imageMime : ANY_FILE;
  return declared && /^(?:audio|video)\/[\w.-]+$/.test(declared) ? declared : ANY_FILE;
}

async function canBeDrawn(bytes: Uint8Array<ArrayBuffer>, type: string): Promise<boolean> {
  const src = URL.createObjectURL(new Blob([bytes], { type }));
  try {
    const picture = await openPicture(src);
    return picture !== undefined && !isTooLargeToDraw(picture);
  } finally {
    URL.revokeObjectURL(src);
  }
}

async function toDataUri(bytes: Uint8Array, mime: string): Promise<DataUri> {
  const pieces = [`data:${mime};base64,`];
  for (let start = 0; start < bytes.length; start += ENCODED_AT_ONCE) {
    await giveWay();
    pieces.push(bytesToBase64(bytes.subarray(start, start + ENCODED_AT_ONCE)));
  }
  return pieces.join('') as DataUri;
}
