import { useEffect } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { seekTo } from '../playback/steer-media.ts';

const VIDEO = messageDescriptor({ id: 'videoPlayer.video', defaultMessage: 'Video' });

const EVENTS = ['play', 'pause', 'timeupdate', 'durationchange', 'ratechange'];

interface FilmTitle {
  readonly title?: string | undefined;
  readonly poster: string | undefined;
}

/** Lets the media keys and the lock screen of the device control the video. Does nothing while `video` is null. */
export function useMediaSession(video: HTMLVideoElement | null, { title, poster }: FilmTitle): void {
  const { formatMessage } = useAppIntl();
  const shownTitle = title ?? formatMessage(VIDEO);
  useEffect(() => {
    const session = (navigator as Partial<Navigator>).mediaSession;
    if (!video || !session) return undefined;
    const metadata = new MediaMetadata({
      title: shownTitle,
      artwork: poster ? [{ src: poster, sizes: '512x512', type: 'image/jpeg' }] : [],
    });
    const handlers: Partial<Record<MediaSessionAction, MediaSessionActionHandler>> = {
      play: () => void video.play().catch(() => {}),
      pause: () => video.pause(),
      seekto: ({ seekTime }) => seekTime !== undefined && seekTo(video, seekTime),
    };
    const handle = (isOurs: boolean) => {
      for (const [action, handler] of Object.entries(handlers)) {
        session.setActionHandler(action as MediaSessionAction, isOurs ? handler : null);
      }
    };
    // The keys control the video that was started last.
    const claim = () => {
      if (video.paused) return;
      session.metadata = metadata;
      handle(true);
    };
    const update = () => {
      if (session.metadata !== metadata) return;
      session.playbackState = video.paused ? 'paused' : 'playing';
      const { duration, playbackRate, currentTime } = video;
      if (!Number.isFinite(duration) || duration <= 0) return;
      try {
        session.setPositionState({ duration, playbackRate, position: Math.min(currentTime, duration) });
      } catch {
        // Some browsers throw if the length of the video has just changed.
      }
    };
    claim();
    update();
    video.addEventListener('play', claim);
    for (const event of EVENTS) video.addEventListener(event, update);
    return () => {
      video.removeEventListener('play', claim);
      for (const event of EVENTS) video.removeEventListener(event, update);
      if (session.metadata !== metadata) return;
      handle(false);
      session.metadata = null;
      session.playbackState = 'none';
    };
  }, [video, shownTitle, poster]);
}
