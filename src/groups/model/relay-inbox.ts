import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { VELK_FORUM_KINDS, VELK_MESSAGE_KIND } from '#src/core/nostr/velk-kinds.ts';
import { foldGroupMessages } from '../messages/fold-group-messages.ts';
import type { GroupReader } from '../types.ts';
import { namesPerson } from './names-person.ts';

const INBOX_KINDS = [CHAT_MESSAGE_KIND, POLL_KIND, COMMENT_KIND, VELK_MESSAGE_KIND, ...VELK_FORUM_KINDS] as const;

const MAX_MENTIONS = 200;

/** A filter for messages that mention the user. */
export const mentionsFilter = (me: string): NostrFilter => ({ kinds: INBOX_KINDS, '#p': [me], limit: MAX_MENTIONS });

export interface RelayInboxItem {
  readonly event: Rumor;
  readonly groupId: string;
  readonly unread: boolean;
}

export interface RelayInbox {
  /** Newest first. */
  readonly items: readonly RelayInboxItem[];
  readonly unreadCount: number;
}

/** Without deleted messages, and with the current version of edited ones. */
export function foldRelayInbox(events: readonly Rumor[], reader: GroupReader): RelayInbox {
  const { groupIds, me, mutedPubkeys, lastReadSecs } = reader;
  const inGroups = new Set(groupIds);
  const items = foldGroupMessages(events, INBOX_KINDS).messages.flatMap((event): RelayInboxItem[] => {
    const { created_at, pubkey, tags } = event;
    const groupId = tagValue(tags, 'h');
    if (groupId === undefined || !inGroups.has(groupId)) return [];
    if (pubkey === me || mutedPubkeys.has(pubkey) || !namesPerson(event, me)) return [];
    return [{ event, groupId, unread: created_at > lastReadSecs(groupId) }];
  });
  return {
    items: items.sort((a, b) => b.event.created_at - a.event.created_at),
    unreadCount: items.filter(({ unread }) => unread).length,
  };
}
