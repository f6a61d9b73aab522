// The point down to which a channel's messages have been loaded without gaps, starting from the newest.
import type { EventId } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { CHANNEL_MESSAGE_KINDS } from '#src/community/sync/store/channel-kinds.ts';

export interface ChannelFloor {
  /** Timestamp of the oldest message, in seconds. */
  readonly until: number;
  /** The loaded messages of that second. There may be more. */
  readonly ids: ReadonlySet<EventId>;
}

/** For a channel without any loaded messages. */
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

/** Whether the floor applies to these rows, rather than to others loaded before. */
export const holdsFloor = (rows: readonly Row[], { ids }: ChannelFloor): boolean =>
  rows.some(({ rumorId }) => ids.has(rumorId));
