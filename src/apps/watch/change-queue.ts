// The users' actions on the queue. Each one gets the current state, in which `time` is the video's present position.
import type { WatchItem, WatchState } from './watch-state.ts';

/** Returns undefined when nothing changes. */
export type WatchChange = (state: WatchState) => WatchState | undefined;

export const addItem =
  (item: WatchItem): WatchChange =>
  (state) => {
    const next = { ...state, queue: [...state.queue, item] };
    return state.queue[state.current] ? next : startAt(next, state.queue.length);
  };

export const playItem =
  (index: number): WatchChange =>
  (state) =>
    state.queue[index] && startAt(state, index);

export const skipBy =
  (step: -1 | 1): WatchChange =>
  (state) =>
    playItem(state.current + step)(state);

export const moveItem =
  (index: number, step: -1 | 1): WatchChange =>
  (state) => {
    const to = index + step;
    const [moved, other] = [state.queue[index], state.queue[to]];
    if (!moved || !other) return undefined;
    const places = new Map([
      [index, to],
      [to, index],
    ]);
    const queue = state.queue.with(index, other).with(to, moved);
    return { ...state, queue, current: places.get(state.current) ?? state.current };
  };

export const removeItem =
  (index: number): WatchChange =>
  (state) => {
    if (!state.queue[index]) return undefined;
    const queue = state.queue.toSpliced(index, 1);
    if (index > state.current) return { ...state, queue };
    if (index < state.current) return { ...state, queue, current: state.current - 1 };
    const current = Math.min(index, queue.length - 1);
    // The next video starts from the beginning.
    return { ...state, queue, current, playing: state.playing && current >= 0, time: 0 };
  };

/**
 * Every device reports the end of a video, which is `time` seconds long. Only the first report has an effect, because
 * the queue has then moved on.
 */
export const endItem =
  (id: string, time: number): WatchChange =>
  (state) => {
    if (!state.playing || state.queue[state.current]?.id !== id) return undefined;
    return skipBy(1)(state) ?? { ...state, playing: false, time };
  };

/** Applies what a user has done with the player of this video. */
export const steerItem =
  (id: string, done: Partial<Pick<WatchState, 'playing' | 'rate' | 'time'>>): WatchChange =>
  (state) =>
    state.queue[state.current]?.id === id ? { ...state, ...done } : undefined;

const startAt = (state: WatchState, current: number): WatchState => ({ ...state, current, playing: true, time: 0 });
