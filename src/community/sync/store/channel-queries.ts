// Reads what this device has stored of a channel. Never asks a relay.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { MAX_WAIT_MS } from '../rows/scheduled-ahead.ts';
import {
  CALENDAR_DATE_KIND,
  CALENDAR_RSVP_KIND,
  CALENDAR_TIME_KIND,
  COMMENT_KIND,
  DELETION_KIND,
} from '#src/core/nostr/kinds.ts';
import { CHANNEL_MESSAGE_KINDS, CHANNEL_SIDE_KINDS, CORRECTION_KINDS } from './channel-kinds.ts';
import { type ChannelRumor, channelOf, communityStore, toChannelRumor } from './community-store.ts';
import { queryChannelEvents, queryChannelRumors, toChannelRows } from './query-channel-rumors.ts';
import { countsAbout, queryCounted } from './query-counted.ts';

const SIDE_EVENTS_PER_MESSAGE = 4;
const MAX_CALENDAR_RUMORS = 500;
const MANY_CHANNELS = 16;
const FEW_EVENTS = 250;

/**
 * Messages that are dated further ahead never count as the newest: a hundred of them would otherwise be all that a
 * channel shows.
 */
const MAX_AHEAD_SECS = MAX_WAIT_MS / 1000;
export const newestSecs = (): number => nowSeconds() + MAX_AHEAD_SECS;

/**
 * Returns the newest messages, and the newest side events, such as reactions and edits. `before`: in seconds,
 * exclusive.
 */
export async function queryChannelPage(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  { limit, before, signal }: QueryOptions & { readonly limit: number; readonly before?: number },
): Promise<ChannelRumor[]> {
  const until = before === undefined ? newestSecs() : before - 1;
  const read = (filter: NostrFilter) =>
    queryChannelEvents(communityIdHex, channelIdHex, [{ until, ...filter }], { signal });
  const maxSideEvents = limit * SIDE_EVENTS_PER_MESSAGE;
  const [messages, sideEvents] = await Promise.all([
    read({ kinds: CHANNEL_MESSAGE_KINDS, limit }),
    read({ kinds: CHANNEL_SIDE_KINDS, limit: maxSideEvents }),
  ]);
  // Side events are newer than their message. If those that were read don't reach back to the oldest message, some may
  // be missing.
  const isCrowded = (sideEvents.at(-1)?.created_at ?? 0) > (messages.at(-1)?.created_at ?? Infinity);
  const readMissing = () =>
    isCrowded
      ? sideEventsOf(communityIdHex, channelIdHex, messages, { signal })
      : queryAbout(communityIdHex, channelIdHex, messages, CORRECTION_KINDS, { signal });
  const missing = sideEvents.length < maxSideEvents ? [] : await readMissing();
  return toChannelRows(distinct([...messages, ...sideEvents, ...missing]), channelIdHex);
}

/**
 * Returns the messages up to and including the second `until`. `skip`: messages from that second that the caller
 * already has. `full`: whether the store may have more.
 */
export async function queryChannelBefore(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  {
    until,
    skip,
    limit,
    since,
    signal,
  }: QueryOptions & {
    readonly until: number;
    readonly skip: ReadonlySet<string>;
    readonly limit: number;
    readonly since?: number;
  },
): Promise<{ readonly events: ChannelRumor[]; readonly full: boolean }> {
  const filter = { kinds: CHANNEL_MESSAGE_KINDS, until, limit: limit + skip.size };
  const found = await queryChannelEvents(
    communityIdHex,
    channelIdHex,
    [since === undefined ? filter : { ...filter, since }],
    { signal },
  );
  const messages = found.filter(({ id }) => !skip.has(id));
  const events = await withSideEvents(communityIdHex, channelIdHex, messages, { signal });
  return { events, full: found.length >= limit + skip.size };
}

/**
 * Returns all messages of a time span, in seconds, or none if there are more than `limit`. Then request a shorter span.
 */
export async function queryChannelRange(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  {
    since,
    until,
    limit,
    signal,
  }: QueryOptions & { readonly since: number; readonly until: number; readonly limit: number },
): Promise<{ readonly events: ChannelRumor[]; readonly complete: boolean }> {
  const filter = { kinds: CHANNEL_MESSAGE_KINDS, since, until };
  // A single second can't be divided further.
  const isDivisible = since < until;
  const messages = await queryChannelEvents(
    communityIdHex,
    channelIdHex,
    [isDivisible ? { ...filter, limit: limit + 1 } : filter],
    { signal },
  );
  if (isDivisible && messages.length > limit) return { events: [], complete: false };
  return { events: await withSideEvents(communityIdHex, channelIdHex, messages, { signal }), complete: true };
}

export async function queryChannelMessagesByIds(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  ids: Iterable<string>,
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  const wanted = distinctTexts(ids);
  if (wanted.length === 0) return [];
  return queryChannelRumors(communityIdHex, channelIdHex, [{ ids: wanted, kinds: CHANNEL_MESSAGE_KINDS }], options);
}

/** Returns messages with their edits and deletions. */
export async function loadChannelMessagesById(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  ids: Iterable<string>,
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  const messages = await queryChannelMessagesByIds(communityIdHex, channelIdHex, ids, options);
  if (messages.length === 0) return [];
  const events = await queryAbout(
    communityIdHex,
    channelIdHex,
    messages.map(({ author, rumorId }) => ({ id: rumorId, pubkey: author })),
    CORRECTION_KINDS,
    options,
  );
  return [...messages, ...toChannelRows(events, channelIdHex)];
}

/** Returns messages with all their side events and threads. */
export async function loadWholeMessages(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  ids: readonly string[],
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  const filter = { ids: [...ids], kinds: CHANNEL_MESSAGE_KINDS };
  const messages = await queryChannelEvents(communityIdHex, channelIdHex, [filter], options);
  const parts = await Promise.all([
    withSideEvents(communityIdHex, channelIdHex, messages, options),
    queryThreadReplies(communityIdHex, channelIdHex, ids, options),
  ]);
  return parts.flat();
}

/** The replies to these thread roots. */
export async function queryThreadReplies(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  roots: Iterable<string>,
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  const wanted = distinctTexts(roots);
  if (wanted.length === 0) return [];
  const filter = { kinds: [COMMENT_KIND], '#E': wanted };
  const replies = await queryChannelEvents(communityIdHex, channelIdHex, [filter], options);
  return withSideEvents(communityIdHex, channelIdHex, replies, options);
}

/**
 * Returns the channel's calendar events and the replies to them, however old they are. Events that don't count never
 * displace others, however many there are.
 */
export async function queryChannelCalendar(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  { counts = () => true, ...options }: QueryOptions & { readonly counts?: (row: ChannelRumor) => boolean } = {},
): Promise<ChannelRumor[]> {
  const kinds = [CALENDAR_DATE_KIND, CALENDAR_TIME_KIND];
  const events = await queryCounted(
    (part) => queryChannelEvents(communityIdHex, channelIdHex, [{ kinds, ...part }], options),
    (event) => counts(toChannelRumor(event, channelIdHex)),
    { limit: MAX_CALENDAR_RUMORS },
  );
  const answerKinds = [CALENDAR_RSVP_KIND, DELETION_KIND];
  return toChannelRows(
    [...events, ...(await queryAbout(communityIdHex, channelIdHex, events, answerKinds, options))],
    channelIdHex,
  );
}

interface RecentOptions extends QueryOptions {
  readonly perChannel: number;
  /** If absent, all messages count. Those that don't count never displace others, however many there are. */
  readonly counts?: ((row: ChannelRumor) => boolean) | undefined;
}

export interface RecentRumors {
  readonly rumors: readonly ChannelRumor[];
  /** When the oldest of these messages was written, if the device may have more. */
  readonly readSinceMs?: number;
}

/** Returns the newest messages of a channel, and the newest side events. */
export async function loadRecentOf(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  { counts, perChannel: limit, signal }: RecentOptions,
): Promise<RecentRumors> {
  const until = newestSecs();
  const read = (filter: NostrFilter) =>
    queryChannelEvents(communityIdHex, channelIdHex, [{ until, ...filter }], { signal });
  const readCounted = (kinds: readonly number[]) =>
    counts
      ? queryCounted(
          (part) => read({ ...part, kinds }),
          (event) => counts(toChannelRumor(event, channelIdHex)),
          { limit, until },
        )
      : read({ kinds, limit });
  const [messages, sideEvents] = (await Promise.all([CHANNEL_MESSAGE_KINDS, CHANNEL_SIDE_KINDS].map(readCounted))) as [
    Rumor[],
    Rumor[],
  ];
  const corrections =
    sideEvents.length < limit
      ? []
      : await queryAbout(communityIdHex, channelIdHex, messages, CORRECTION_KINDS, { signal });
  const rumors = toChannelRows(distinct([...messages, ...sideEvents, ...corrections]), channelIdHex);
  // Includes expired messages. Otherwise, older ones would seem to be missing.
  const oldestSecs = messages.reduce((oldest, { created_at }) => Math.min(oldest, created_at), Infinity);
  return { rumors, ...(messages.length >= limit && { readSinceMs: oldestSecs * 1000 }) };
}

/** Like `loadRecentOf`, for many channels. */
export async function loadRecentByChannel(
  communityIdHex: CommunityId,
  channelIds: readonly ChannelId[],
  options: RecentOptions,
): Promise<Map<ChannelId, readonly ChannelRumor[]>> {
  const written = channelIds.length < MANY_CHANNELS ? undefined : await fewWrittenChannels(communityIdHex, options);
  const readOne = async (id: ChannelId) => {
    const isEmpty = written && !written.has(id);
    return [id, isEmpty ? [] : (await loadRecentOf(communityIdHex, id, options)).rumors] as const;
  };
  return new Map(await Promise.all(channelIds.map(readOne)));
}

/**
 * On a new device, most of a large community's channels are still empty. If the device has few messages in all, this
 * returns the channels that they are in, so that the others needn't be read.
 */
async function fewWrittenChannels(
  communityIdHex: CommunityId,
  { signal }: QueryOptions,
): Promise<ReadonlySet<ChannelId | undefined> | undefined> {
  const kinds = [...CHANNEL_MESSAGE_KINDS, ...CHANNEL_SIDE_KINDS];
  const newest = { kinds, until: newestSecs(), limit: FEW_EVENTS };
  const events = await communityStore(communityIdHex).query([newest], signal && { signal });
  return events.length < FEW_EVENTS ? new Set(events.map(channelOf)) : undefined;
}

/** Returns messages with their side events. */
const withSideEvents = async (
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  messages: readonly Rumor[],
  options?: QueryOptions,
): Promise<ChannelRumor[]> =>
  toChannelRows([...messages, ...(await sideEventsOf(communityIdHex, channelIdHex, messages, options))], channelIdHex);

/** Returns the side events of messages, and the deletions of those. */
async function sideEventsOf(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  messages: readonly Rumor[],
  options?: QueryOptions,
): Promise<Rumor[]> {
  if (messages.length === 0) return [];
  const limit = messages.length * SIDE_EVENTS_PER_MESSAGE;
  const filter = { kinds: CHANNEL_SIDE_KINDS, '#e': messages.map(({ id }) => id), limit };
  const newest = await queryChannelEvents(communityIdHex, channelIdHex, [filter], options);
  const sideEvents =
    newest.length < limit
      ? newest
      : await queryAbout(communityIdHex, channelIdHex, messages, CHANNEL_SIDE_KINDS, options);
  const undoable = sideEvents.filter(({ kind }) => kind !== DELETION_KIND);
  const deletions = await queryAbout(communityIdHex, channelIdHex, undoable, [DELETION_KIND], options);
  return distinct([...sideEvents, ...deletions]);
}

/**
 * Returns events that count and refer to these messages, however many others do. Otherwise, a flood could make a
 * deleted message reappear.
 */
const queryAbout = (
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  messages: readonly Pick<Rumor, 'id' | 'pubkey'>[],
  kinds: readonly number[],
  options?: QueryOptions,
): Promise<Rumor[]> => {
  if (messages.length === 0) return Promise.resolve([]);
  const filter = { kinds, '#e': messages.map(({ id }) => id) };
  return queryCounted(
    (part) => queryChannelEvents(communityIdHex, channelIdHex, [{ ...filter, ...part }], options),
    countsAbout(messages, messages.length * SIDE_EVENTS_PER_MESSAGE),
  );
};

const distinct = (events: readonly Rumor[]): Rumor[] => [...new Map(events.map((event) => [event.id, event])).values()];
const distinctTexts = (texts: Iterable<string>): string[] => [...new Set(texts)].filter(Boolean);
