// What all who watch together share: the queue, and where its current video is. Each change sends all of it.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { dropped, flag, list, number, object, openObject, optional, text, valueOf, where } from '#src/core/shapes.ts';
import type { ShapeValue } from '#src/core/shapes.ts';
import type { WebxdcStateUpdate } from '../types.ts';

/** What newer builds add to it stays. */
const ITEM = openObject({
  id: text,
  videoId: dropped(text),
  playlistId: dropped(text),
  url: dropped(text),
  addedBy: dropped(text),
});
const STATE = object({
  queue: where(list(ITEM), (queue) => new Set(queue.map(({ id }) => id)).size === queue.length),
  /** Its place in the queue; -1 for none. */
  current: where(number, Number.isInteger),
  playing: flag,
  /** In seconds, at the moment `at`. */
  time: number,
  /** Each change has a higher one. */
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

/** More than people change something in years. A message that goes further would leave no room for a next one. */
const MAX_LEAP = 1_000_000;
/** Players take no more. */
const MAX_SECONDS = 2 ** 31 - 1;

/**
 * Of a queue on its way, in bytes. Each change sends all of it, so one that fits only just could not be changed any more. It
 * leaves room for everything else in a message, in all kinds of conversations.
 */
const MAX_QUEUE_BYTES = 32_768;

const known = new WeakMap<WebxdcStateUpdate, WatchState | undefined>();

/**
 * Where the changes have led, the same for all who have them: to the highest revision, and of two with the same one to that
 * which is listed first.
 */
export function newestWatchState(updates: readonly WebxdcStateUpdate[]): WatchState {
  const states = updates.flatMap((update) => readWatchState(update) ?? []);
  let newest = 0;
  // A list that has lost its oldest changes begins anywhere.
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

/** Whether all can read this queue, and change it again. Numbers can be longer when they are written than when they were read. */
export const hasRoom = ({ queue }: WatchState): boolean =>
  utf8ToBytes(JSON.stringify(JSON.stringify(queue))).length <= MAX_QUEUE_BYTES;

/** After the last one there is, all begin anew. */
export const nextRevision = (rev: number): number => (Number.isSafeInteger(rev + 1) ? rev + 1 : 1);

export const clampPlaybackRate = (rate = 1): number => (rate >= 0.25 && rate <= 4 ? rate : 1);

/** In seconds. */
export function watchPositionAt({ at, playing, time }: WatchState, nowMs: number, rate = 1): number {
  const seconds = playing ? time + Math.max(0, (nowMs - at) / 1000) * rate : time;
  return Math.min(Math.max(seconds, 0), MAX_SECONDS);
}
