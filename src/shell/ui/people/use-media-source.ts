import { useEffect, useEffectEvent, useState } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { cachedAttachmentUrl, openEncryptedAttachment } from '#src/core/media/attachment-urls.ts';
import {
  cachedMediaObjectUrl,
  checkedMediaObjectUrl,
  isMediaCached,
  peekMediaObjectUrl,
} from '#src/core/media/media-cache.ts';
import { mediaHashOfUrl } from '#src/core/media/media-hash.ts';
import { FileTooLargeError } from '#src/core/media/read-response-capped.ts';
import { isUsableAttachmentEncryption } from '#src/core/profiles/imeta.ts';
import { fetchVelkMedia, isVelkMediaUrl, useIsVelkMediaUrl } from './velk-media.ts';

export interface MediaReference {
  readonly url: string;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly mime?: string | undefined;
  /** The expected hash. The file is only shown after it has been verified. */
  readonly hash?: string | undefined;
}

export type MediaState =
  | { readonly status: 'loading' }
  | { readonly status: 'ready'; readonly src: string }
  | { readonly status: 'error' }
  /** The file is encrypted and larger than the caller wants to load automatically. */
  | { readonly status: 'oversized'; readonly byteSize: number };

export interface MediaSourceOptions {
  /** The maximum size of an encrypted download. */
  readonly maxBytes?: number;
  /** Alternative URLs of the same encrypted file. */
  readonly alternates?: readonly string[];
  /** Changing this tries again. */
  readonly retryKey?: number;
}

const LOADING: MediaState = { status: 'loading' };
const FAILED: MediaState = { status: 'error' };
const ready = (src: string): MediaState => ({ status: 'ready', src });

/**
 * Converts a media reference to a URL for an image element. Files on the device are ready in the first frame. Without a
 * reference, it does nothing.
 */
export function useMediaSource(
  source: string | MediaReference | undefined,
  options: MediaSourceOptions = {},
): MediaState {
  const reference = typeof source === 'string' ? { url: source } : source;
  const guarded = useIsVelkMediaUrl(reference?.url);
  const key = JSON.stringify([reference, options, guarded]);
  const [stored, setStored] = useState(() => ({ key, state: peekMediaState(reference) }));
  const entry = stored.key === key ? stored : { key, state: peekMediaState(reference) };
  if (entry !== stored) setStored(entry);

  const load = useEffectEvent((signal: AbortSignal) =>
    reference && entry.state.status === 'loading' ? loadMedia(reference, options, signal) : undefined,
  );
  useEffect(() => {
    const stop = new AbortController();
    const loading = load(stop.signal);
    void loading?.then((state) => !stop.signal.aborted && setStored({ key, state }));
    // Only returned if something is loading: aborting costs more than rendering the image, and lists unmount hundreds
    // at a time.
    return loading && (() => stop.abort());
  }, [key]);
  return entry.state;
}

/** The state that is known synchronously. */
function peekMediaState(reference: MediaReference | undefined): MediaState {
  if (!reference) return LOADING;
  const { url, encryption } = reference;
  if (encryption?.algorithm && !isUsableAttachmentEncryption(encryption)) return FAILED;
  const opened = cachedAttachmentUrl(url, encryption?.algorithm ? encryption : undefined);
  if (opened) return ready(opened);
  if (encryption?.algorithm || isVelkMediaUrl(url)) return LOADING;
  const hash = reference.hash ?? mediaHashOfUrl(url);
  const held = hash && peekMediaObjectUrl(hash);
  if (held) return ready(held);
  return reference.hash || (hash && isMediaCached(hash)) ? LOADING : ready(url);
}

async function loadMedia(
  { url, encryption, hash, mime }: MediaReference,
  { maxBytes, alternates }: MediaSourceOptions,
  signal: AbortSignal,
): Promise<MediaState> {
  if (hash && !encryption?.algorithm && !isVelkMediaUrl(url)) {
    return checkedMediaObjectUrl(url, hash).then(ready, () => FAILED);
  }
  if (!encryption?.algorithm) return ready(await loadPlainMedia(url, signal).catch(() => url));
  try {
    return ready(await openEncryptedAttachment(url, encryption, mime ?? '', { signal, maxBytes, alternates }));
  } catch (error) {
    return error instanceof FileTooLargeError ? { status: 'oversized', byteSize: error.byteSize } : FAILED;
  }
}

async function loadPlainMedia(url: string, signal: AbortSignal): Promise<string> {
  if (isVelkMediaUrl(url)) return fetchVelkMedia(url, signal);
  const hash = mediaHashOfUrl(url);
  return (hash && (await cachedMediaObjectUrl(hash))) || url;
}
