// Keeps a player in sync with the others, and reports what the user does with it.
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { playableOf } from '../watch-links.ts';
import { clampPlaybackRate, watchPositionAt, type WatchState } from '../watch-state.ts';

export interface Playback {
  readonly playing: boolean;
  /** In seconds. */
  readonly time: number;
  readonly rate: number;
}

/** `acted`: the user or `follow` has changed something. `moved`: only time has passed. */
export type PlayerNews = 'ready' | 'acted' | 'moved' | 'ended';

export interface SteeredPlayer {
  /** Undefined while it loads or seeks. */
  readonly read: () => Playback | undefined;
  /** Changes only what is different. */
  readonly follow: (target: Playback) => void;
  readonly watch: (listener: (news: PlayerNews) => void) => Release;
}

export interface SteeringListener {
  readonly onReady?: (() => void) | undefined;
  /** The user has played, paused or sought on this device. */
  readonly onPlayback: (playback: Playback) => void;
  readonly onEnded: (time: number) => void;
}

/** The props of every player. */
export interface WatchedPlayerProps {
  readonly state: WatchState;
  readonly onPlayback: (done: Partial<Playback>) => void;
  readonly onEnded: (time: number) => void;
}

export interface Steering {
  readonly follow: (state: WatchState) => void;
  readonly end: Release;
}

/** Smaller differences are ignored, because each correction causes a stutter. */
const TOLERANCE_SECONDS = 1.5;
/**
 * A player reports several events per action, and many while the user is seeking. They are evaluated once it has been
 * quiet for this long.
 */
const QUIET_MS = 300;
/** The others continue while the player loads. So it is corrected a second time, and then left slightly behind. */
const CORRECTIONS = 2;

export const isFarFrom = (a: number, b: number): boolean => Math.abs(a - b) > TOLERANCE_SECONDS;

export function playbackAt(state: WatchState, nowMs: number): Playback {
  const item = state.queue[state.current];
  const rate = item && playableOf(item)?.kind === 'video' ? clampPlaybackRate(state.rate) : 1;
  return { playing: state.playing, time: watchPositionAt(state, nowMs, rate), rate };
}

export function steerPlayer(player: SteeredPlayer, { onEnded, onPlayback, onReady }: SteeringListener): Steering {
  let shared: WatchState | undefined;
  /** While above 0, the player is still catching up with the others, so its events aren't user actions. */
  let correctionsLeft = 0;
  let judgeTimer: ReturnType<typeof setTimeout> | undefined;

  /** Applies a change from this device, which the others haven't received yet. */
  const shareHere = (playback: Playback) => {
    shared &&= { ...shared, ...playback, at: deviceMs() };
  };
  const isInStep = (state: WatchState, { playing, rate, time }: Playback): boolean => {
    const target = playbackAt(state, deviceMs());
    return playing === target.playing && rate === target.rate && !isFarFrom(time, target.time);
  };
  const correct = (state: WatchState) => player.follow(playbackAt(state, deviceMs()));
  const follow = (state: WatchState) => {
    shared = state;
    const playback = player.read();
    correctionsLeft = playback && isInStep(state, playback) ? 0 : CORRECTIONS;
    if (correctionsLeft > 0) correct(state);
  };
  const judge = () => {
    const playback = player.read();
    if (!playback || !shared) return;
    if (isInStep(shared, playback)) correctionsLeft = 0;
    else if (correctionsLeft === 0) {
      shareHere(playback);
      onPlayback(playback);
    } else if (--correctionsLeft > 0) correct(shared);
  };
  const hear = (news: PlayerNews) => {
    const playback = player.read();
    // The player has caught up. From now on, changes are user actions.
    if (playback && shared && isInStep(shared, playback)) correctionsLeft = 0;
    switch (news) {
      case 'ready':
        onReady?.();
        if (shared) follow(shared);
        return;
      case 'acted':
        clearTimeout(judgeTimer);
        judgeTimer = setTimeout(judge, QUIET_MS);
        return;
      case 'ended':
        if (!playback) return;
        shareHere(playback);
        onEnded(playback.time);
        return;
      case 'moved':
    }
  };
  const stop = player.watch(hear);
  return {
    follow,
    end() {
      clearTimeout(judgeTimer);
      stop();
    },
  };
}
