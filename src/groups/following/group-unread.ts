// Computes unread messages in a server's groups from the events on the device.
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { DELETION_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { VELK_UNREAD_KINDS } from '#src/core/nostr/velk-kinds.ts';
import type { RelayInfo } from '#src/core/relay/relay-info.ts';
import { findDeletions } from '../model/deleted-events.ts';
import { adminsIn } from '../model/group-state.ts';
import { DELETE_GROUP_EVENT_KIND, GROUP_ADMINS_KIND } from '../model/group-kinds.ts';
import { namesPerson } from '../model/names-person.ts';
import type { GroupReader } from '../types.ts';

export const GROUP_UNREAD_KINDS: readonly number[] = [...VELK_UNREAD_KINDS, POLL_KIND];

/** Enough to contain an unread message, because few of the newest ones are the reader's own. */
const NEWEST_OF_GROUP = 20;
const MAX_EVENTS = 300;

export interface UnreadInGroup {
  /** The date of the newest unread message, in unix seconds. */
  readonly latest: number;
  /** Whether one of them mentions the reader. */
  readonly mention: boolean;
}

/** Each group has its own limit, so that a busy one doesn't push out the others. */
export const unreadFilters = (groupIds: readonly string[], me: string): NostrFilter[] => [
  ...groupIds.map((id) => ({ kinds: GROUP_UNREAD_KINDS, '#h': [id], limit: NEWEST_OF_GROUP })),
  { kinds: GROUP_UNREAD_KINDS, '#h': groupIds, '#p': [me], limit: MAX_EVENTS },
  { kinds: [DELETION_KIND, DELETE_GROUP_EVENT_KIND], '#h': groupIds, limit: MAX_EVENTS },
  { kinds: [GROUP_ADMINS_KIND], '#d': groupIds },
];

/** Contains only groups with unread messages. `info`: describes the groups' relay. */
export function foldGroupUnread(
  events: readonly Rumor[],
  { groupIds, me, mutedPubkeys, lastReadSecs }: GroupReader,
  info: RelayInfo | undefined,
): ReadonlyMap<string, UnreadInGroup> {
  const inGroups = new Set(groupIds);
  const isDeleted = findDeletions(events, adminsIn(events, info));
  const unread = new Map<string, UnreadInGroup>();
  for (const event of events) {
    const { created_at, kind, pubkey, tags } = event;
    const groupId = tagValue(tags, 'h') ?? '';
    if (!GROUP_UNREAD_KINDS.includes(kind) || !inGroups.has(groupId)) continue;
    if (pubkey === me || mutedPubkeys.has(pubkey) || created_at <= lastReadSecs(groupId) || isDeleted(event)) continue;
    const { latest = 0, mention = false } = unread.get(groupId) ?? {};
    unread.set(groupId, { latest: Math.max(latest, created_at), mention: mention || namesPerson(event, me) });
  }
  return unread;
}
