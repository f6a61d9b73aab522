// The rows of the notifications page: mentions of the account, and invites that it has received.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { groupReadKey, tavrineInviteReadKey, tavrineMentionReadKey } from '#src/core/names/room-keys.ts';
import { textBesideFiles } from '#src/core/wire/notify-candidates.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { InviteInboxItem } from '#src/community/admin/invites/received/direct-invites.ts';
import type { GroupMention } from '#src/groups/following/use-group-mentions.ts';
import { threadAround } from '#src/groups/model/thread-around.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';

const MAX_ROWS = 300;

interface Row {
  readonly id: string;
  /** Unix seconds. */
  readonly createdAt: number;
  readonly unread: boolean;
  /** The read mark that changes when the row is opened. */
  readonly readKey: string;
  /** Opened by a click. */
  readonly route: string;
  readonly author: string;
}

export type NotificationRow = Row &
  (
    | {
        readonly kind: 'mention';
        readonly content: string;
        /** A channel of the community, or the name of another place. */
        readonly place: { readonly channelId: string } | { readonly name: string };
      }
    | { readonly kind: 'invite'; readonly communityName: string; readonly isCatchUp: boolean }
  );

/** Newest first. */
export const listNotificationRows = (
  invites: readonly NotificationRow[],
  mentions: readonly NotificationRow[],
): readonly NotificationRow[] =>
  [...invites, ...mentions]
    .toSorted((a, b) => b.createdAt - a.createdAt || a.id.localeCompare(b.id))
    .slice(0, MAX_ROWS);

export const inviteRow = ({ invite, unread }: InviteInboxItem): NotificationRow => ({
  kind: 'invite',
  id: `invite:${invite.wrapId}`,
  createdAt: invite.receivedAt,
  unread,
  readKey: tavrineInviteReadKey,
  route: '/invites',
  author: invite.sender,
  communityName: invite.name,
  isCatchUp: invite.catchUp,
});

/** Undefined if the message doesn't name its channel. */
export function mentionRow(
  { content, created_at: createdAt, id, pubkey, tags }: TimelineMessage,
  communityId: CommunityId,
  lastReadSecs: number,
): NotificationRow | undefined {
  const channelId = tagValue(tags, 'channel');
  if (!channelId) return undefined;
  const threadRoot = tagValue(tags, 'E');
  return {
    kind: 'mention',
    id: `tavrine:${id}`,
    createdAt,
    unread: createdAt > lastReadSecs,
    readKey: tavrineMentionReadKey(communityId),
    route: buildRoutePath({
      kind: 'tavrine',
      communityId,
      channelId,
      messageId: id,
      ...(threadRoot && { threadRoot }),
    }),
    author: pubkey,
    content: textBesideFiles(content, tags),
    place: { channelId },
  };
}

export function groupMentionRow({ event, group, serverName, unread }: GroupMention): NotificationRow {
  const { content, created_at: createdAt, id, pubkey, tags } = event;
  const threadRoot = threadAround(event);
  return {
    kind: 'mention',
    id: `nip29:${group.relay}:${id}`,
    createdAt,
    unread,
    readKey: groupReadKey(group.relay, group.id),
    route: buildRoutePath({
      kind: 'nip29',
      relayUrl: group.relay,
      groupId: group.id,
      messageId: id,
      ...(threadRoot && { threadRoot }),
    }),
    author: pubkey,
    content: textBesideFiles(content, tags),
    place: { name: `${serverName} · #${group.name}` },
  };
}
