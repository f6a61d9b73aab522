// Controls the element that plays a video file.
import { isFarFrom, type PlayerNews, type SteeredPlayer } from './steer-player.ts';

const NEWS: Readonly<Record<string, PlayerNews>> = {
  loadedmetadata: 'ready',
  play: 'acted',
  pause: 'acted',
  seeked: 'acted',
  ratechange: 'acted',
  timeupdate: 'moved',
  ended: 'ended',
};

/** `onRefused` is called with whether the browser requires a user gesture before it plays. */
export const steeredFilm = (film: HTMLVideoElement, onRefused: (isRefused: boolean) => void): SteeredPlayer => ({
  read: () =>
    film.seeking || film.readyState < HTMLMediaElement.HAVE_METADATA
      ? undefined
      : { playing: !film.paused, time: film.currentTime, rate: film.playbackRate },
  follow({ playing, rate, time }) {
    if (film.readyState < HTMLMediaElement.HAVE_METADATA) return;
    if (film.playbackRate !== rate) film.playbackRate = rate;
    if (isFarFrom(film.currentTime, time)) film.currentTime = time;
    if (!playing) film.pause();
    else if (film.paused) {
      film.play().then(
        () => onRefused(false),
        (error: Error) => error.name === 'NotAllowedError' && onRefused(true),
      );
    }
  },
  watch(listener) {
    // It also pauses at its end, which isn't a user action.
    const hear = ({ type }: Event) => (type === 'pause' && film.ended) || listener(NEWS[type]!);
    for (const type of Object.keys(NEWS)) film.addEventListener(type, hear);
    return () => {
      for (const type of Object.keys(NEWS)) film.removeEventListener(type, hear);
    };
  },
});
