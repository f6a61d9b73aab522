import { useEffect, useState } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { pickEncryptionParams } from '#src/core/profiles/imeta.ts';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import { capturePoster, knownPoster } from './capture-poster.ts';

interface Film {
  /** The video's own URL. */
  readonly url: string;
  /** The URL that is played. */
  readonly src: string | undefined;
  /** The preview that its sender has added. */
  readonly poster: string | undefined;
  readonly encryption: AttachmentEncryption | undefined;
}

/** The sender's preview, or else a frame of the video as soon as it is available. */
export function useVideoPoster({ url, src, poster, encryption }: Film): string | undefined {
  // The preview is encrypted with the same key as the video, but the hash is only that of the video.
  const sent = useMediaWithFallback({
    url: poster ?? '',
    mime: 'image/jpeg',
    encryption: pickEncryptionParams({ url, encryption }),
  });
  const hasOwn = poster !== undefined && !sent.failed;
  const [captured, setCaptured] = useState(() => ({ url, poster: knownPoster(url) }));
  const known = captured.url === url ? captured.poster : undefined;
  useEffect(() => {
    if (hasOwn || !src || known) return undefined;
    const stop = new AbortController();
    void capturePoster(url, src, stop.signal).then(
      (frame) => !stop.signal.aborted && setCaptured({ url, poster: frame }),
    );
    return () => stop.abort();
  }, [hasOwn, src, url, known]);
  if (hasOwn) return sent.resolved.status === 'ready' ? sent.resolved.src : undefined;
  return known;
}
