import { anonymousId } from '#src/core/profiles/distinct-name.ts';
import { disambiguateName } from '#src/core/profiles/namesakes.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { translate } from '#src/i18n/translate.ts';
import { joinParticipantNames, namedParticipants } from '#src/dm/participant-names.ts';
import type { NotifyVerdict } from '../presenter/judge-candidate.ts';
import type { WorkerKnowledge } from '../push/policy/worker-vault.ts';
import { NOTIFICATION_MESSAGES } from '../text/notification-messages.ts';
import {
  buildNotification,
  extractNostrMentions,
  NOTIFICATION_BADGE,
  NOTIFICATION_ICON,
  notificationLine,
  type NotificationMessageData,
} from '../text/notification-text.ts';
import { markOf } from '../text/room-lines.ts';
import { findProfiles } from './find-profiles.ts';
import type { Words } from './show-in-room.ts';

const MAX_MENTIONS = 8;

/** Uses the same texts as an open page. */
export async function wordPushed(
  candidate: NotifyCandidate,
  verdict: NotifyVerdict,
  { notes, policy }: WorkerKnowledge,
): Promise<Words> {
  if (verdict.isRequest) {
    return plain(
      translate(NOTIFICATION_MESSAGES.messageRequest),
      translate(NOTIFICATION_MESSAGES.newMessageRequest, { count: 1 }),
    );
  }
  const { author, authorNickname, channelIdHex = '', kind, mention, peer = '', plane } = candidate;
  const content = candidate.content || candidate.reactionEmoji || '';
  const mentioned = extractNostrMentions(content).slice(0, MAX_MENTIONS);
  const peers = peer.split(',');
  const named = peers.length > 1 ? namedParticipants(peers) : [];
  const people = await findProfiles([...new Set([author, ...mentioned, ...named])], policy);
  const nameOf = (pubkey: string) =>
    people.get(pubkey)?.name ?? `${translate(NOTIFICATION_MESSAGES.anonymous)} ${anonymousId(pubkey)}`;
  const data: NotificationMessageData = {
    plane,
    kind,
    content,
    authorName: authorNickname ? disambiguateName(author, authorNickname) : nameOf(author),
    authorAvatar: notes.chosenPeers?.includes(author) ? people.get(author)?.avatar : undefined,
    roomTitle:
      named.length > 0
        ? joinParticipantNames(named.map(nameOf), peers.length)
        : notes.rooms[channelIdHex] && translate(NOTIFICATION_MESSAGES.roomTitle, notes.rooms[channelIdHex]),
    mention,
    reaction: candidate.reaction === true,
    threadReply: candidate.threadReply === true,
    imetaMime: candidate.imetaMime,
    mentionNames: new Map(Array.from(people, ([pubkey, { name = '' }]) => [pubkey, name])),
  };
  return { content: buildNotification(data, []), line: { text: notificationLine(data), mark: markOf(candidate) } };
}

/** For private messages that only the page can decrypt, because the worker doesn't have the account's key. */
export const encryptedDmContent = (): Words =>
  plain(translate(NOTIFICATION_MESSAGES.appName), translate(NOTIFICATION_MESSAGES.newDirectMessage));

export const unreadableContent = (): Words =>
  plain(translate(NOTIFICATION_MESSAGES.appName), translate(NOTIFICATION_MESSAGES.newMessage));

const plain = (title: string, body: string): Words => ({
  content: { title, body, icon: NOTIFICATION_ICON, badge: NOTIFICATION_BADGE },
});
