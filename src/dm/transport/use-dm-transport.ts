import { useState } from 'react';
import { parseImetaTags } from '#src/core/profiles/imeta.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { TimelineEntry } from '#src/chat/timeline/entries/types.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { splitPeerKey } from '../conversation-key.ts';
import { useDm17Conversation } from '../conversation/use-dm17-conversation.ts';
import { useNip04Thread } from '../legacy/use-nip04-thread.ts';
import { PRIVATE_MESSAGE_KIND } from '../protocol/kinds.ts';
import { arrivalTimeOf, isFarAhead } from '../protocol/rumor.ts';
import type { Dm17RumorRow, DmConversationKey } from '../types.ts';
import { DisplayMessages, dm17Message, nip04Message } from './display-messages.ts';
import { LegacyFallbackRequired } from './legacy-fallback-required.ts';
import { mergeProtocols } from './merge-protocols.ts';
import { timerEntryOf } from './timer-entry.tsx';
import type { DmTransportControls } from './types.ts';
import { useDmProtocolPref } from './use-dm-protocol-pref.ts';
import { useDmReactions } from './use-dm-reactions.ts';
import { useOlderMessages } from './use-older-messages.ts';

const MESSAGES = messageDescriptorMap({
  onlyNip17Editable: {
    id: 'useDmTransport.onlyNip17Editable',
    defaultMessage: "Messages that were sent the old way can't be edited",
  },
  sealedFile: {
    id: 'useDmTransport.sealedFile',
    defaultMessage: 'This file was encrypted for a private message. Attach it again to send it the old way.',
  },
});

/** Not sent: the conversation adds its participants itself (`p`), and the room (`h`) means nothing to others. */
const ROOM_TAGS: ReadonlySet<string | undefined> = new Set(['h', 'p']);

/**
 * A private conversation for the timeline that all chats share. With one person it can also contain old-style messages.
 * Mount it again (with a `key`) to show another conversation.
 */
export function useDmTransport(conversation: DmConversationKey, focusMessageId?: string): DmTransportControls {
  const peers = splitPeerKey(conversation);
  const peer = peers.length === 1 ? peers[0] : undefined;
  const dm17 = useDm17Conversation(conversation, focusMessageId);
  const legacy = useNip04Thread(peer);
  const { pref } = useDmProtocolPref(peer);
  const legacyPinned = pref === 'nip04';
  const canDm17 = dm17.canSend && !legacyPinned;
  const { expected, paging } = useOlderMessages(legacy, dm17);
  const reactionsFor = useDmReactions(dm17);

  const [display] = useState(() => ({
    dm17: new DisplayMessages(dm17Message),
    legacy: new DisplayMessages(nip04Message),
  }));
  const rows = new Map<string, Dm17RumorRow>(dm17.messages.map((row) => [row.rumorId, row]));
  const shownAt = ({ created_at, id }: TimelineMessage) => {
    const row = rows.get(id);
    return row ? arrivalTimeOf(row) : created_at;
  };
  const messages = mergeProtocols(
    { messages: display.legacy.of(legacy.messages), hasMore: expected.legacy },
    { messages: display.dm17.of(dm17.messages), hasMore: expected.dm17 },
    shownAt,
    dm17.focus.message?.rumorId ?? focusMessageId,
  );
  const latest = messages.findLast((message) => !isFarAhead(shownAt(message)));
  const statusOf = new Map(legacy.messages.map(({ id, status }) => [id, status]));

  const transport: TimelineTransport = {
    messages,
    isRumor: true,
    isLoading: dm17.isLoading || (messages.length === 0 && legacy.isLoading),
    canWrite: true,
    canModerate: false,
    ...paging,
    sendStatusFor: (id) => (statusOf.has(id) ? statusOf.get(id) : dm17.sendStatusFor(id)),
    retry: ({ id }) => (rows.has(id) ? dm17 : legacy).retry(id),
    discard: (id) => (rows.has(id) ? dm17 : legacy).discard(id),
    ...((canDm17 || dm17.reactionsByTarget.size > 0) && { reactionsFor }),
    ...(canDm17 && {
      deleteMessage({ id }) {
        const row = rows.get(id);
        if (row) void dm17.deleteMessage(id, row.kind);
      },
      async editMessage({ id }, text) {
        if (rows.get(id)?.kind !== PRIVATE_MESSAGE_KIND) throw new Error(translate(MESSAGES.onlyNip17Editable));
        await dm17.editMessage(id, text);
      },
    }),
  };
  return {
    transport,
    entries: entriesOf(messages, dm17.timerChanges, shownAt),
    focus: dm17.focus,
    latestAt: latest ? shownAt(latest) : 0,
    syncing: legacy.syncing,
    disappearingTimer: dm17.timer,
    resolveDisappearingTimer: dm17.resolveTimer,
    setDisappearingTimer: dm17.setTimer,
    encryptedIds: new Set(legacy.messages.flatMap(({ id, isEncrypted }) => (isEncrypted ? [id] : []))),
    dm17Ids: new Set(rows.keys()),
    canDm17,
    legacyPinned,
    decryptVisible: legacy.decryptVisible,
    decryptOne: legacy.decryptOne,
    decryptAll: legacy.decryptAll,
    decryptDeclined: legacy.decryptDeclined,
    hasEncrypted: legacy.hasEncrypted,
    async send(content, tags, { allowLegacy = false } = {}) {
      if (canDm17) {
        const extraTags = tags.filter(([name]) => !ROOM_TAGS.has(name));
        await dm17.send(content, extraTags);
      } else if (peer && (legacyPinned || allowLegacy)) {
        // Old-style messages can't carry the key, so nobody could decrypt the file.
        const isSealed = [...parseImetaTags(tags).values()].some(({ encryption }) => encryption);
        if (isSealed) throw new Error(translate(MESSAGES.sealedFile));
        await legacy.send(content, latest && shownAt(latest));
      } else {
        throw new LegacyFallbackRequired();
      }
    },
  };
}

function entriesOf(
  messages: readonly TimelineMessage[],
  timerChanges: readonly Dm17RumorRow[],
  shownAt: (message: TimelineMessage) => number,
): TimelineEntry[] {
  const chat = messages.map((message): TimelineEntry => ({
    type: 'chat',
    id: `chat:${message.id}`,
    createdAt: shownAt(message),
    message,
  }));
  const timers = timerChanges.flatMap((change) => timerEntryOf(change) ?? []);
  return [...chat, ...timers].toSorted((a, b) => a.createdAt - b.createdAt);
}
