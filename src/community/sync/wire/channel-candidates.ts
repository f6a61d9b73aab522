import type { Pubkey } from '#src/core/contracts/ids.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import {
  imetaMimeOf,
  isThreadReply,
  type NotifyCandidate,
  notifyBody,
  textBesideFiles,
} from '#src/core/wire/notify-candidates.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import {
  isValidReactionContent,
  normalizeReactionContent,
} from '#src/chat/timeline/fold/reactions/reaction-content.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { mentionsEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import { mentionsMyRole } from '#src/community/protocol/rules/role-mentions.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { isSilencedInChannel } from './channel-silence.ts';
import type { WireChannelInput } from './types.ts';

/**
 * Grace period for messages sent while a key was being replaced. People who were locked out can write under old keys
 * forever.
 */
const UNDER_WAY_MS = 60_000;

/** The messages of a channel, and reactions to this account's messages, that may trigger a notification. */
export function channelCandidates(
  rows: readonly OpenedRumorRow[],
  input: WireChannelInput,
  self: Pubkey,
  nowMs: number,
): NotifyCandidate[] {
  const writerPks = new Set(input.channel.streams.filter(({ writer }) => writer).map(({ group }) => group.pk));
  const ends = new Map(input.channel.streams.map(({ group, retiredAt = Infinity }) => [group.pk, retiredAt * 1_000]));
  return rows.flatMap((row) => {
    if (nowMs > (ends.get(row.streamPk) ?? Infinity) + UNDER_WAY_MS) return [];
    const atWriter = writerPks.has(row.streamPk);
    if (row.author === self || input.banned.has(row.author)) return [];
    if (isSilencedInChannel(input, row.author, row.kind, row.ms, nowMs, atWriter)) return [];
    // Replies in threads only concern users whom they mention or reply to.
    const isMessage = row.kind === CHAT_MESSAGE_KIND || (row.kind === COMMENT_KIND && isNamed(row, self));
    if (isMessage) return messageCandidate(row, input, self, atWriter);
    return row.kind === REACTION_KIND ? reactionCandidate(row, input, self) : [];
  });
}

function messageCandidate(
  row: OpenedRumorRow,
  input: WireChannelInput,
  self: Pubkey,
  atWriter: boolean,
): NotifyCandidate {
  const { author, content, kind, rumorId, tags } = row;
  const { mentionEveryoneAnyone = false, mentionEveryoneAuthors, roleMentions = [] } = input;
  const mayMentionAll = mentionEveryoneAuthors.has(author);
  const isForEveryone = (mentionEveryoneAnyone || mayMentionAll) && mentionsEveryone(content);
  const isRoleNamed = mentionsMyRole(content, tags, roleMentions, mayMentionAll);
  const text = textBesideFiles(content, tags);
  const isReply = !isRoleNamed && tags.some(([name]) => name === 'q' || name === 'e' || name === 'E');
  return {
    ...roomOf(row, input, rumorId),
    mention: isRoleNamed || isNamed(row, self),
    ...(isForEveryone && { everyone: true }),
    content: text,
    body: notifyBody(text),
    imetaMime: imetaMimeOf(tags),
    threadReply: isThreadReply(kind, tags),
    threadRoot: commentRootEventId(row),
    ...(isReply && { reply: true }),
    ...(atWriter && { atWriter }),
  };
}

function reactionCandidate(row: OpenedRumorRow, input: WireChannelInput, self: Pubkey): NotifyCandidate | [] {
  if (!isNamed(row, self) || !isValidReactionContent(row.content)) return [];
  return {
    ...roomOf(row, input, tagValue(row.tags, 'e')),
    mention: true,
    reaction: true,
    reactionEmoji: normalizeReactionContent(row.content),
  };
}

function roomOf(row: OpenedRumorRow, { channel, communityIdHex, nicknames }: WireChannelInput, messageId?: string) {
  const roomKey = tavrineChannelReadKey(channel.idHex);
  const place = { communityId: communityIdHex, channelId: channel.idHex, threadRoot: commentRootEventId(row) };
  return {
    plane: 't2' as const,
    author: row.author,
    createdAt: row.createdAt,
    ms: row.ms,
    kind: row.kind,
    eventId: row.rumorId,
    wrapId: row.wrapId,
    roomKey,
    readKey: roomKey,
    path: buildRoutePath({ kind: 'tavrine', ...place, messageId }),
    channelIdHex: channel.idHex,
    authorNickname: nicknames?.[row.author],
  };
}

const isNamed = ({ tags }: OpenedRumorRow, self: Pubkey): boolean =>
  tags.some(([name, pubkey]) => name === 'p' && pubkey === self);
