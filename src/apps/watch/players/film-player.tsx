import { useState } from 'react';
import { MediaFallback } from '#src/media/sources/media-fallback.tsx';
import { useMediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { steeredFilm } from './film.ts';
import { JoinPlayback } from './join-playback.tsx';
import type { WatchedPlayerProps } from './steer-player.ts';
import { useSteering } from './use-steering.ts';

interface FilmPlayerProps extends WatchedPlayerProps {
  readonly url: string;
}

export function FilmPlayer({ url, ...watched }: FilmPlayerProps) {
  const { failed, fallbackProps, onError, resolved } = useMediaWithFallback({ url });
  const [film, setFilm] = useState<HTMLVideoElement | null>(null);
  const [isRefused, setRefused] = useState(false);
  const join = useSteering(film, { ...watched, steer: (element) => steeredFilm(element, setRefused) });
  if (failed) return <MediaFallback kind="video" {...fallbackProps} />;
  return (
    <>
      {resolved.status === 'ready' && (
        // eslint-disable-next-line jsx-a11y/media-has-caption -- people share films without subtitles
        <video
          key={resolved.src}
          ref={setFilm}
          src={resolved.src}
          controls={!isRefused}
          playsInline
          preload="auto"
          className="absolute inset-0 size-full"
          onError={onError}
        />
      )}
      {isRefused && (
        <JoinPlayback
          onJoin={() => {
            setRefused(false);
            join();
          }}
        />
      )}
    </>
  );
}
