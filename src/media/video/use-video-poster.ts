import { useEffect, useState } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { pickEncryptionParams } from '#src/core/profiles/imeta.ts';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import { capturePoster, knownPoster } from './capture-poster.ts';

interface Film {
  /** Its own address. */
  readonly url: string;
  /** What plays now. */
  readonly src: string | undefined;
  /** The picture that its sender has added. */
  readonly poster: string | undefined;
  readonly encryption: AttachmentEncryption | undefined;
}

/** The sender's picture, else a frame of the film as soon as it is there. */
export function useVideoPoster({ url, src, poster, encryption }: Film): string | undefined {
  // It is encrypted as the film is, but the hash is that of the film.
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
