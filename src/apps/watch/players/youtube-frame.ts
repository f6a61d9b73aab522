// The video service's own player, in a frame. It is controlled with window messages, because the service's script for
// that would run in our page, which holds keys.
import { every, steadyMs } from '#src/core/clock.ts';
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import { SERVICES } from '#src/chat/render/link-cards/services.ts';
import type { YouTubeIds } from '../watch-links.ts';
import { isFarFrom, type Playback, type SteeredPlayer } from './steer-player.ts';

const PLAYER_ORIGIN = getBuildConfig('YOUTUBE_PLAYER') || SERVICES.youtube.frame;

/** The states that the player reports. */
const [UNSTARTED, ENDED, PLAYING, PAUSED, BUFFERING, CUED] = [-1, 0, 1, 2, 3, 5];
const GREETING_MS = 250;

/** The address of a player that starts in this state. */
export function playerAddress({ playlistId, videoId }: YouTubeIds, { playing, time }: Playback): string {
  const query = new URLSearchParams({
    enablejsapi: '1',
    origin: location.origin,
    autoplay: playing ? '1' : '0',
    start: `${Math.floor(time)}`,
    rel: '0',
    modestbranding: '1',
    playsinline: '1',
    ...(playlistId && { listType: 'playlist', list: playlistId }),
  });
  return `${PLAYER_ORIGIN}/embed/${videoId ?? 'videoseries'}?${query}`;
}

/** The playback rate isn't synchronised. */
export function steeredFrame(frame: HTMLIFrameElement): SteeredPlayer {
  let state = UNSTARTED;
  let time = Number(new URL(frame.src).searchParams.get('start'));
  let reportedAtMs = steadyMs();

  const post = (message: object, origin = PLAYER_ORIGIN) =>
    frame.contentWindow?.postMessage(JSON.stringify({ id: 1, channel: 'widget', ...message }), origin);
  const call = (func: string, ...args: readonly unknown[]) => post({ event: 'command', func, args });
  const timeNow = () => (state === PLAYING ? time + (steadyMs() - reportedAtMs) / 1000 : time);

  return {
    read: () => (state === BUFFERING ? undefined : { playing: state === PLAYING, time: timeNow(), rate: 1 }),
    follow({ playing, time: target }) {
      if (isFarFrom(timeNow(), target)) call('seekTo', target, true);
      call(playing ? 'playVideo' : 'pauseVideo');
    },
    watch(listener) {
      /** Stores what the player has reported, and notifies the listener. */
      const take = (nextState: unknown, nextTime?: unknown): void => {
        const before = state;
        if (typeof nextState === 'number') state = nextState;
        // The player reports no valid time before it has started.
        if (typeof nextTime === 'number' && state !== UNSTARTED && state !== CUED) {
          time = nextTime;
          reportedAtMs = steadyMs();
        }
        if (state === before) listener('moved');
        else if (state === ENDED) listener('ended');
        else if (state === PLAYING || state === PAUSED) listener('acted');
      };
      const hear = ({ data, origin, source }: MessageEvent) => {
        if (origin !== PLAYER_ORIGIN || source !== frame.contentWindow || typeof data !== 'string') return;
        const { event, info } = parseJsonObject(data) ?? {};
        if (event === 'onStateChange') take(info);
        else if (isRecord(info)) take(info['playerState'], info['currentTime']);
        if (event !== 'initialDelivery' && event !== 'onReady') return;
        stopGreeting();
        call('addEventListener', 'onStateChange');
        listener('ready');
      };
      // The player only sends messages to a page that has greeted it. Until it is loaded, the frame has no origin to
      // address.
      const stopGreeting = every(GREETING_MS, () => post({ event: 'listening' }, '*'));
      window.addEventListener('message', hear);
      return () => {
        stopGreeting();
        window.removeEventListener('message', hear);
      };
    },
  };
}
