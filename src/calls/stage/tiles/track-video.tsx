import type { Track } from 'livekit-client';
import { useCallback } from 'react';
import { cn } from '#src/shell/ui/cn.ts';

interface TrackVideoProps {
  readonly track: Track;
  /** The whole picture with bars beside it, or as much of it as fills the tile. */
  readonly fit: 'contain' | 'cover';
  readonly isMirrored?: boolean;
  readonly onElement?: (video: HTMLVideoElement | null) => void;
}

/** The client sends a picture only as large as the elements that show it. */
export function TrackVideo({ track, fit, isMirrored = false, onElement }: TrackVideoProps) {
  const show = useCallback(
    (video: HTMLVideoElement) => {
      track.attach(video);
      onElement?.(video);
      return () => {
        track.detach(video);
        onElement?.(null);
      };
    },
    [track, onElement],
  );
  return (
    <video
      ref={show}
      muted
      autoPlay
      playsInline
      className={cn(
        'absolute inset-0 size-full',
        fit === 'cover' ? 'object-cover' : 'object-contain',
        isMirrored && '-scale-x-100',
      )}
    />
  );
}
