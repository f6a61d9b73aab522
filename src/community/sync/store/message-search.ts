// Searches messages in several channels of a community.
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { messageMediaKinds } from '#src/core/media/message-media-kinds.ts';
import { parseSearch, quoteSearchWords } from '#src/core/store/search-language.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { isByMember, isOldRow } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { storedOldKeyRules } from '../opening/late-rows.ts';
import { WRITTEN_KINDS } from './channel-kinds.ts';
import { loadChannelMessagesById } from './channel-queries.ts';
import { type ChannelRumor, channelOf, communityStore, toChannelRumor } from './community-store.ts';
import { messageTextsOf } from './message-texts.ts';
import { withoutExpired } from './query-channel-rumors.ts';
import { queryCounted } from './query-counted.ts';
import { rowsByChannel } from './rows-by-channel.ts';
import type { MessageText } from './text-pages.ts';

/** The maximum number of results shown. */
export const SEARCH_READ_LIMIT = 5000;

const MENTIONING_KINDS = [CHAT_MESSAGE_KIND, COMMENT_KIND];
const MIN_EVERYONE_READ = 1000;

export type MediaFilter = 'all' | 'images' | 'videos' | 'links' | 'none';

export interface MessageSearch extends QueryOptions {
  readonly query: string;
  /** Selects the authors. */
  readonly isBy?: (author: Pubkey) => boolean;
  /** In seconds, both inclusive. */
  readonly since?: number;
  readonly until?: number;
  readonly media?: MediaFilter;
  readonly limit: number;
}

/**
 * Returns the newest messages that contain every word of the query. An empty query matches all. Finds nothing unless
 * the texts of the community are being watched.
 */
export async function searchChannelMessages(
  communityIdHex: CommunityId,
  channelIds: readonly ChannelId[],
  { query, isBy = () => true, since = 0, until = Infinity, media = 'all', limit, signal }: MessageSearch,
): Promise<ChannelRumor[]> {
  const search = quoteSearchWords(query);
  if (query.trim() && !search) return [];
  const { required } = parseSearch(search);
  const channels = new Set<string>(channelIds);
  const ids = messageTextsOf(communityIdHex)?.find(
    ({ attachments, author, channelId, createdAt, text }) =>
      createdAt >= since &&
      createdAt <= until &&
      channels.has(channelId) &&
      required.every((word) => text.includes(word)) &&
      matchesMediaFilter(text, attachments, media) &&
      // Last, because it can start a search for the author in former guestbooks.
      isBy(author as Pubkey),
    limit,
  );
  return ids ? queryChannels(communityIdHex, channelIds, [{ ids }], { signal }) : [];
}

/**
 * Searches for messages by members and by strangers separately. People who were locked out can write any number of
 * messages under old keys, and would displace all others.
 */
export async function searchMembersFirst<Found>(
  community: Community,
  search: (isBy: (author: Pubkey) => boolean) => Promise<Found>,
): Promise<readonly Found[]> {
  if (community.rootEpoch === 0n) return [await search(() => true)];
  const isMember = isByMember(community, (await storedOldKeyRules(community)).given);
  return Promise.all([search((author) => isMember({ author })), search((author) => !isMember({ author }))]);
}

/** Unknown filters, from newer builds, accept everything. */
function matchesMediaFilter(text: string, attachments: MessageText['attachments'] = [], media: string): boolean {
  if (!['images', 'videos', 'links', 'none'].includes(media)) return true;
  if (attachments.length === 0 && !text.includes('://')) return media === 'none';
  const { hasImage, hasVideo, hasAudio, hasUrl } = messageMediaKinds(text, attachments);
  if (media === 'images') return hasImage;
  if (media === 'videos') return hasVideo;
  return media === 'links' ? hasUrl : !(hasUrl || hasImage || hasVideo || hasAudio);
}

export interface MentionSearch extends QueryOptions {
  readonly limit: number;
  /** In seconds, inclusive. */
  readonly since?: number;
  /** Whether everyone may mention all members with "everyone". Otherwise, only `everyoneAuthors` may. */
  readonly everyoneAnyone?: boolean;
  readonly everyoneAuthors?: readonly Pubkey[];
  readonly roleIds?: readonly string[];
  /** If absent, all messages count. Those that don't count never displace others, however many there are. */
  readonly counts?: ((row: ChannelRumor) => boolean) | undefined;
}

/**
 * Returns messages that may mention `me`: by name, with "everyone" or through a role. The caller has to check their
 * text.
 */
export async function queryChannelMentions(
  communityIdHex: CommunityId,
  channelIds: readonly ChannelId[],
  me: Pubkey,
  { counts, limit, everyoneAnyone = false, everyoneAuthors = [], roleIds = [], signal, since = 0 }: MentionSearch,
): Promise<ChannelRumor[]> {
  const inChannels = { kinds: MENTIONING_KINDS, '#channel': channelIds, since };
  const filters: NostrFilter[] = [{ '#p': [me], ...inChannels, limit }];
  if (everyoneAnyone || everyoneAuthors.length > 0) {
    filters.push({
      ...inChannels,
      search: quoteSearchWords('everyone'),
      // With a limit, the store would read the channels first, although their staff has written much less.
      ...(everyoneAnyone ? { limit: Math.max(limit * 5, MIN_EVERYONE_READ) } : { authors: everyoneAuthors }),
    });
  }
  if (roleIds.length > 0) filters.push({ '#role': roleIds, ...inChannels, limit });
  if (!counts) return queryChannels(communityIdHex, channelIds, filters, { signal });
  const found = await Promise.all(
    filters.map((filter) =>
      queryCounted(
        (part) => communityStore(communityIdHex).query([{ ...filter, ...part }], { signal }),
        (event) => toChannelRows([event]).some(counts),
        { limit: filter.limit ?? Infinity },
      ),
    ),
  );
  return toChannelRows(found.flat());
}

/** Messages that were found, and what is needed to judge them. */
export interface FoundRows {
  /** Includes edits and deletions of the messages. */
  readonly rows: readonly ChannelRumor[];
  /** Replies that can vouch for messages by unknown authors. Empty if no message was written under an old key. */
  readonly answers: readonly ChannelRumor[];
}

export const NOTHING_FOUND: FoundRows = { rows: [], answers: [] };

export async function loadFound(
  community: Community,
  messages: readonly ChannelRumor[],
  options?: QueryOptions,
): Promise<FoundRows> {
  const old = messages.filter(isOldRow(community));
  const [rows, answers] = await Promise.all([
    loadWithCorrections(community.idHex, messages, options),
    queryAnswers(community.idHex, old, options),
  ]);
  return { rows, answers };
}

async function queryAnswers(
  communityIdHex: CommunityId,
  messages: readonly ChannelRumor[],
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  if (messages.length === 0) return [];
  const ids = messages.map(({ rumorId }) => rumorId);
  const filters = [{ '#e': ids }, { '#E': ids }, { '#q': ids }].map((named) => ({ ...named, kinds: WRITTEN_KINDS }));
  return toChannelRows(await communityStore(communityIdHex).query(filters, options));
}

/** Returns messages of several channels with their edits and deletions. */
export async function loadWithCorrections(
  communityIdHex: CommunityId,
  messages: readonly ChannelRumor[],
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  const ofChannels = await Promise.all(
    Array.from(rowsByChannel(messages), ([channelIdHex, rumors]) => {
      const ids = rumors.map(({ rumorId }) => rumorId);
      return loadChannelMessagesById(communityIdHex, channelIdHex, ids, options);
    }),
  );
  return ofChannels.flat();
}

async function queryChannels(
  communityIdHex: CommunityId,
  channelIds: readonly ChannelId[],
  filters: readonly NostrFilter[],
  options: QueryOptions,
): Promise<ChannelRumor[]> {
  if (channelIds.length === 0) return [];
  return toChannelRows(await communityStore(communityIdHex).query(filters, options));
}

const toChannelRows = (events: readonly Rumor[]): ChannelRumor[] =>
  withoutExpired(events).flatMap((event) => {
    const channelIdHex = channelOf(event);
    return channelIdHex ? [toChannelRumor(event, channelIdHex)] : [];
  });
