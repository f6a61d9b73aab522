// The state shared by everyone who watches together: the queue, and the position in its current video. Each change
// sends the whole state.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { dropped, flag, list, number, object, openObject, optional, text, valueOf, where } from '#src/core/shapes.ts';
import type { ShapeValue } from '#src/core/shapes.ts';
import type { WebxdcStateUpdate } from '../types.ts';

/** Fields that newer builds add are kept. */
const ITEM = openObject({
  id: text,
  videoId: dropped(text),
  playlistId: dropped(text),
  url: dropped(text),
  addedBy: dropped(text),
});
const STATE = object({
  queue: where(list(ITEM), (queue) => new Set(queue.map(({ id }) => id)).size === queue.length),
  /** The index of the current video; -1 for none. */
  current: where(number, Number.isInteger),
  playing: flag,
  /** In seconds, at the time `at`. */
  time: number,
  /** Increases with each change. */
  rev: where(number, (rev) => Number.isSafeInteger(rev) && rev >= 0),
  /** In milliseconds, by the clock of the device that made the change. */
  at: number,
  rate: optional(number),
});

export type WatchItem = Readonly<ShapeValue<typeof ITEM>>;
export interface WatchState extends Readonly<Omit<ShapeValue<typeof STATE>, 'queue'>> {
  readonly queue: readonly WatchItem[];
}

export const NOTHING_WATCHED: WatchState = { queue: [], current: -1, playing: false, time: 0, rev: 0, at: 0 };

/**
 * More changes than users make in years. A message with a much higher revision is ignored, because it would leave no
 * room for further ones.
 */
const MAX_LEAP = 1_000_000;
/** The maximum that players accept. */
const MAX_SECONDS = 2 ** 31 - 1;

/**
 * The maximal size of a queue in transit. Each change sends the whole queue, so one that only just fits could no longer
 * be changed. Leaves room for everything else in a message, in all kinds of conversations.
 */
const MAX_QUEUE_BYTES = 32_768;

const known = new WeakMap<WebxdcStateUpdate, WatchState | undefined>();

/**
 * The current state, which is the same for everyone with the same updates: the one with the highest revision, or the
 * first one in the list if several have it.
 */
export function newestWatchState(updates: readonly WebxdcStateUpdate[]): WatchState {
  const states = updates.flatMap((update) => readWatchState(update) ?? []);
  let newest = 0;
  // The list may have lost its oldest changes, so the first revision can be any number.
  for (const rev of states.map((state) => state.rev).toSorted((a, b) => a - b)) {
    if (newest > 0 && rev - newest > MAX_LEAP) break;
    newest = rev;
  }
  return (newest > 0 && states.find(({ rev }) => rev === newest)) || NOTHING_WATCHED;
}

function readWatchState(update: WebxdcStateUpdate): WatchState | undefined {
  if (!known.has(update)) {
    const state = valueOf(STATE, update.payload);
    known.set(update, state && hasRoom(state) ? state : undefined);
  }
  return known.get(update);
}

/** Whether everyone can read this queue, and change it again. Numbers can get longer when they are serialised again. */
export const hasRoom = ({ queue }: WatchState): boolean =>
  utf8ToBytes(JSON.stringify(JSON.stringify(queue))).length <= MAX_QUEUE_BYTES;

/** After the highest possible revision, counting starts again. */
export const nextRevision = (rev: number): number => (Number.isSafeInteger(rev + 1) ? rev + 1 : 1);

export const clampPlaybackRate = (rate = 1): number => (rate >= 0.25 && rate <= 4 ? rate : 1);

/** In seconds. */
export function watchPositionAt({ at, playing, time }: WatchState, nowMs: number, rate = 1): number {
  const seconds = playing ? time + Math.max(0, (nowMs - at) / 1000) * rate : time;
  return Math.min(Math.max(seconds, 0), MAX_SECONDS);
}
