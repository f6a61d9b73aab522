// What people do with the queue. Each change begins with the state of this moment: its `time` is where the video is now.
import type { WatchItem, WatchState } from './watch-state.ts';

/** Nothing when there is nothing to change. */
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
    // The next one begins at its beginning.
    return { ...state, queue, current, playing: state.playing && current >= 0, time: 0 };
  };

/** Every device says so at the end of a video, `time` seconds long: the later ones find that all have gone on. */
export const endItem =
  (id: string, time: number): WatchChange =>
  (state) => {
    if (!state.playing || state.queue[state.current]?.id !== id) return undefined;
    return skipBy(1)(state) ?? { ...state, playing: false, time };
  };

/** What somebody has done with the player of this video. */
export const steerItem =
  (id: string, done: Partial<Pick<WatchState, 'playing' | 'rate' | 'time'>>): WatchChange =>
  (state) =>
    state.queue[state.current]?.id === id ? { ...state, ...done } : undefined;

const startAt = (state: WatchState, current: number): WatchState => ({ ...state, current, playing: true, time: 0 });
