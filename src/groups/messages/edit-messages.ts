import { useQueryClient } from '@tanstack/react-query';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { VELK_EDIT_KIND } from '#src/core/nostr/velk-kinds.ts';
import { imetaTagUrl } from '#src/core/profiles/imeta.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { editedEmojiTags } from '#src/chat/composer/edited-emoji-tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useGroupWrite } from '../data/use-group-write.ts';
import type { GroupWrite } from '../data/write-to-group.ts';
import { formerIdsOf, replacedByTag, tagsOfEdited } from './edited-messages.ts';
import { groupMessagesKey, velkMessagesKey } from './message-keys.ts';
import { addEvents, cachedEvents, withdrawEvent } from './room-events.ts';

const MESSAGES = messageDescriptorMap({
  emptyInGroup: { id: 'useEditMessage.empty', defaultMessage: 'Message cannot be empty' },
  emptyInChannel: { id: 'useVelkActions.emptyMessage', defaultMessage: 'Message cannot be empty' },
});

type EditMessage = (message: TimelineMessage, text: string) => Promise<void>;

/** Writes to a group. The event takes effect on the page immediately, and is removed again if the relay rejects it. */
export function useWriteInRoom(relayUrl: RelayUrl, groupId: string): (write: GroupWrite) => Promise<NostrEvent> {
  const queryClient = useQueryClient();
  const writeToGroup = useGroupWrite(relayUrl);
  return async (write) => {
    const [groupKey, channelKey] = [groupMessagesKey(relayUrl, groupId), velkMessagesKey(relayUrl, groupId)];
    const queryKey = cachedEvents(queryClient, channelKey).length > 0 ? channelKey : groupKey;
    let id: string | undefined;
    try {
      return await writeToGroup({
        ...write,
        onSigned(event) {
          id = event.id;
          addEvents(queryClient, queryKey, [event]);
        },
      });
    } catch (error) {
      if (id !== undefined) withdrawEvent(queryClient, queryKey, id);
      throw error;
    }
  };
}

/**
 * The message keeps its position and gets a new id. Rejects with a message for the user, in which case it is unchanged.
 */
export function useEditGroupMessage(relayUrl: RelayUrl, groupId: string): EditMessage {
  const write = useWriteInRoom(relayUrl, groupId);
  const { mutateAsync: publish } = useNostrPublish();
  const { emojis } = useCustomEmojis();
  return async (message, text) => {
    const content = requireText(text, translate(MESSAGES.emptyInGroup));
    if (content === message.content.trim()) return;
    const { created_at, kind } = message;
    const kept = tagsOfEdited(message).filter(([name]) => name !== 'emoji');
    const tags = [...kept, ...editedEmojiTags(content, message.tags, emojis)];
    const { id } = await write({ kind, content, tags, created_at });
    // The old version is no longer shown, so its deletion can wait in the outbox.
    const deletion = [...deletionTags(message, groupId), replacedByTag(id)];
    publish({ kind: DELETION_KIND, tags: deletion, relay: relayUrl }).catch((error: unknown) => {
      if (!isPublishQueuedError(error)) console.error('An edited message was not deleted:', error);
    });
  };
}

/** The original message stays, and another event contains its new text. */
export function useEditVelkMessage(relayUrl: RelayUrl, channelId: string): EditMessage {
  const write = useWriteInRoom(relayUrl, channelId);
  const { emojis } = useCustomEmojis();
  return async ({ content: before, id, tags: known }, text) => {
    const content = requireText(text, translate(MESSAGES.emptyInChannel));
    if (content === before.trim()) return;
    const tags = [
      ['h', channelId],
      ['e', id],
      ...filesOfEdited(known, before, content),
      ...editedEmojiTags(content, known, emojis),
    ];
    await write({ kind: VELK_EDIT_KIND, content, tags });
  };
}

/**
 * An edited message only has the files that its edit describes: those whose address is still in the text, or never was.
 */
const filesOfEdited = (tags: TimelineMessage['tags'], before: string, content: string): string[][] =>
  tags
    .filter((tag) => {
      const url = imetaTagUrl(tag);
      return url !== undefined && (content.includes(url) || !before.includes(url));
    })
    .map((tag) => [...tag]);

/** For the user's own messages. Moderators remove those of others with `useGroupModeration`. */
export function useDeleteOwnGroupMessage(
  relayUrl: RelayUrl,
  groupId: string,
): (message: Pick<TimelineMessage, 'id' | 'kind' | 'tags'>) => Promise<void> {
  const write = useWriteInRoom(relayUrl, groupId);
  return async (message) => {
    await write({ kind: DELETION_KIND, tags: deletionTags(message, groupId) });
  };
}

/** Includes older versions, in case one of them wasn't deleted. */
const deletionTags = (message: Pick<TimelineMessage, 'id' | 'kind' | 'tags'>, groupId: string): string[][] => [
  ...[message.id, ...formerIdsOf(message)].map((id) => ['e', id]),
  ['k', String(message.kind)],
  ['h', groupId],
];

function requireText(text: string, reason: string): string {
  const content = text.trim();
  if (!content) throw new Error(reason);
  return content;
}
