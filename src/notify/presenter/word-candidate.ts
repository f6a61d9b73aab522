import { distinctName } from '#src/core/profiles/distinct-name.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { namedParticipants } from '#src/dm/participant-names.ts';
import { translate } from '#src/i18n/translate.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import {
  type AuthorIdentity,
  authorIdentity,
  groupConversationName,
  lookUpPeople,
  mentionNames,
  type PeopleSources,
} from '../identities/author-identity.ts';
import { roomIdentity, type NotifyingRoom, type PictureSources } from '../identities/room-identity.ts';
import { NOTIFICATION_MESSAGES } from '../text/notification-messages.ts';
import {
  NOTIFICATION_BADGE,
  NOTIFICATION_ICON,
  type NotificationContent,
  type NotificationMessageData,
} from '../text/notification-text.ts';
import type { NotifyVerdict } from './judge-candidate.ts';

export interface WordSources extends PeopleSources, PictureSources {
  /** Whether the author's avatar may be loaded. A stranger must not learn from it when and where it was shown. */
  readonly isAvatarShown: (candidate: NotifyCandidate, src: string) => boolean | Promise<boolean>;
}

/** The text of a notification: complete, or for a message, the data for its line among others. */
export type Wording =
  | { readonly type: 'whole'; readonly content: NotificationContent }
  | { readonly type: 'message'; readonly data: NotificationMessageData };

/** Looks up names and images. What can't be found gets a generic word. */
export async function wordCandidate(
  candidate: NotifyCandidate,
  verdict: Pick<NotifyVerdict, 'isRequest' | 'path'>,
  sources: WordSources,
): Promise<Wording> {
  const { author, authorNickname, git, peer = '', plane } = candidate;
  if (verdict.isRequest) return { type: 'whole', content: requestContent() };
  await lookUpPeople(sources, [author, ...(peer ? namedParticipants(peer.split(',')) : [])]);
  const shownAvatar = async ({ avatar }: AuthorIdentity) =>
    avatar && (await sources.isAvatarShown(candidate, avatar)) ? avatar : undefined;
  if (git) {
    const person = await authorIdentity(sources, author);
    const title = translate(NOTIFICATION_MESSAGES.gitActivity, {
      name: person.name,
      action: git.action,
      repository: git.repository,
    });
    const body = git.ticketTitle || translate(NOTIFICATION_MESSAGES.gitActivityFallback);
    return {
      type: 'whole',
      content: { title, body, icon: (await shownAvatar(person)) ?? NOTIFICATION_ICON, badge: NOTIFICATION_BADGE },
    };
  }
  const content = candidate.content || candidate.body || candidate.reactionEmoji || '';
  const place = roomOf(verdict.path);
  const [person, room, conversation, names] = await Promise.all([
    authorIdentity(sources, author),
    place && roomIdentity(place, sources),
    groupConversationName(sources, peer.split(',')),
    mentionNames(sources, content),
  ]);
  return {
    type: 'message',
    data: {
      plane,
      kind: candidate.kind,
      content,
      authorName: authorNickname ? distinctName(author, authorNickname) : person.name,
      authorAvatar: room?.image ? undefined : await shownAvatar(person),
      roomTitle: conversation ?? room?.title,
      roomImage: room?.image,
      mention: candidate.mention,
      reaction: candidate.reaction === true,
      threadReply: candidate.threadReply === true,
      imetaMime: candidate.imetaMime,
      mentionNames: names,
    },
  };
}

/** Strangers choose their own names and images, so neither is shown. */
const requestContent = (): NotificationContent => ({
  title: translate(NOTIFICATION_MESSAGES.messageRequest),
  body: translate(NOTIFICATION_MESSAGES.newMessageRequest, { count: 1 }),
  icon: NOTIFICATION_ICON,
  badge: NOTIFICATION_BADGE,
});

function roomOf(path: string): NotifyingRoom | undefined {
  const route = parseRoutePath(path.split('?', 1)[0] ?? '');
  if (route?.kind === 'tavrine' && route.channelId) {
    return { communityId: route.communityId, channelId: route.channelId };
  }
  return route?.kind === 'nip29' && route.groupId ? { relay: route.relayUrl, groupId: route.groupId } : undefined;
}
