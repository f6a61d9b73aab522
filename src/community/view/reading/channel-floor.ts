// How far down a channel's messages have been read from the device, without a gap from the newest one on.
import type { EventId } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { CHANNEL_MESSAGE_KINDS } from '#src/community/sync/store/channel-kinds.ts';

export interface ChannelFloor {
  /** The second of the oldest message. */
  readonly until: number;
  /** The messages of that second. More of them may come. */
  readonly ids: ReadonlySet<EventId>;
}

/** For a channel of which nothing has been read. */
export const ABOVE_ALL: ChannelFloor = { until: 2 ** 40, ids: new Set() };

type Row = Pick<PlainRumor, 'createdAt' | 'kind' | 'rumorId'>;

export function floorOf(rows: readonly Row[]): ChannelFloor | undefined {
  const messages = rows.filter(({ kind }) => CHANNEL_MESSAGE_KINDS.includes(kind));
  if (messages.length === 0) return undefined;
  const until = messages.reduce((oldest, { createdAt }) => Math.min(oldest, createdAt), Infinity);
  return { until, ids: new Set(messages.flatMap(({ createdAt, rumorId }) => (createdAt === until ? rumorId : []))) };
}

export function lowerFloor(a: ChannelFloor | undefined, b: ChannelFloor | undefined): ChannelFloor | undefined {
  if (!a || !b) return a ?? b;
  if (a.until === b.until) return { until: a.until, ids: new Set([...a.ids, ...b.ids]) };
  return a.until < b.until ? a : b;
}

/** A floor says nothing about rows that were read without it. */
export const holdsFloor = (rows: readonly Row[], { ids }: ChannelFloor): boolean =>
  rows.some(({ rumorId }) => ids.has(rumorId));
