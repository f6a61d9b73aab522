import type { Track } from 'livekit-client';
import { useCallback } from 'react';
import { cn } from '#src/shell/ui/cn.ts';

interface TrackVideoProps {
  readonly track: Track;
  /** `contain` shows the whole video with bars beside it; `cover` fills the tile and crops it. */
  readonly fit: 'contain' | 'cover';
  readonly isMirrored?: boolean;
  readonly onElement?: (video: HTMLVideoElement | null) => void;
}

/** The media client requests a video only as large as the elements attached to it. */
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
