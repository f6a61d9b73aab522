// Keeps a player where the others are, and tells what a person does with it.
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

/** `acted` is a person, or what the player was told to do; `moved` is only time that has passed. */
export type PlayerNews = 'ready' | 'acted' | 'moved' | 'ended';

export interface SteeredPlayer {
  /** Nothing while it loads or seeks. */
  readonly read: () => Playback | undefined;
  /** Changes only what is different. */
  readonly follow: (target: Playback) => void;
  readonly watch: (listener: (news: PlayerNews) => void) => Release;
}

export interface SteeringListener {
  readonly onReady?: (() => void) | undefined;
  /** Somebody has played, paused or sought here. */
  readonly onPlayback: (playback: Playback) => void;
  readonly onEnded: (time: number) => void;
}

/** What each player is given. */
export interface WatchedPlayerProps {
  readonly state: WatchState;
  readonly onPlayback: (done: Partial<Playback>) => void;
  readonly onEnded: (time: number) => void;
}

export interface Steering {
  readonly follow: (state: WatchState) => void;
  readonly end: Release;
}

/** Smaller differences stay: each correction is a stutter. */
const TOLERANCE_SECONDS = 1.5;
/** A player says more than one thing about what happens to it, and many while somebody looks for a place. */
const QUIET_MS = 300;
/** While it loads, the others go on. So it is put right once more, and then left a little behind. */
const CORRECTIONS = 2;

export const isFarFrom = (a: number, b: number): boolean => Math.abs(a - b) > TOLERANCE_SECONDS;

export function playbackAt(state: WatchState, nowMs: number): Playback {
  const item = state.queue[state.current];
  const rate = item && playableOf(item)?.kind === 'video' ? clampPlaybackRate(state.rate) : 1;
  return { playing: state.playing, time: watchPositionAt(state, nowMs, rate), rate };
}

export function steerPlayer(player: SteeredPlayer, { onEnded, onPlayback, onReady }: SteeringListener): Steering {
  let shared: WatchState | undefined;
  /** Above 0 it is on its way to the others, and what it does is nobody's wish. */
  let correctionsLeft = 0;
  let look: ReturnType<typeof setTimeout> | undefined;

  /** The others have still to hear of it. */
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
    // It has arrived; from now on whoever does something means it.
    if (playback && shared && isInStep(shared, playback)) correctionsLeft = 0;
    switch (news) {
      case 'ready':
        onReady?.();
        if (shared) follow(shared);
        return;
      case 'acted':
        clearTimeout(look);
        look = setTimeout(judge, QUIET_MS);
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
      clearTimeout(look);
      stop();
    },
  };
}
