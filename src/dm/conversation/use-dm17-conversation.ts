import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { dmThreadScope } from '#src/core/names/wire-scopes.ts';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { usePeerDmRelays } from '#src/accounts/lists/dm-relays/use-peer-dm-relays.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { reactionEmojiTags } from '#src/chat/timeline/fold/reactions/reaction-content.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { nextTask } from '#src/core/store/next-task.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { joinPeerKey, recipientsOf, splitPeerKey } from '../conversation-key.ts';
import { useDm17Context } from '../inbox/use-dm17-context.ts';
import { PRIVATE_MESSAGE_KIND } from '../protocol/kinds.ts';
import { dm17RowOf } from '../protocol/rumor.ts';
import { subscribeDmOutbox, unsentDmsOf } from '../send/dm-outbox.ts';
import { discardDm, retryDm } from '../send/send-dm.ts';
import { useDmDelivery } from '../send/use-dm-delivery.ts';
import {
  type DmWriter,
  writeAppUpdate,
  writeDeletion,
  writeEdit,
  writeMessage,
  writeReaction,
  writeTimer,
} from '../send/write-in-conversation.ts';
import { findDm17Message, readDm17Timer } from '../store/conversation-rows.ts';
import { throttledExpiryPurge } from '../store/purge-rows.ts';
import { subscribeOptimisticDmRows } from '../store/store-rows.ts';
import type { Dm17Conversation, Dm17RumorRow, DmConversationKey } from '../types.ts';
import { foldConversation } from './fold-conversation.ts';
import { type DmThread, joinThreads, readThread, withArrivals } from './thread.ts';
import { useInboxScan } from './use-dm17-conversations.ts';
import { threadSnapshot, useThreadSnapshot } from './thread-snapshot.ts';
import { dmThreadKey, useOlderRows } from './use-older-rows.ts';

/** A message that the page's address refers to. */
const dmFocusKey = (pubkey = '', conversation = '', messageId = '') =>
  ['dm17', 'thread-focus', pubkey, conversation, messageId] as const;
/** The lifetime of new messages. */
const dmTimerKey = (pubkey = '', conversation = '') => ['dm17', 'timer', pubkey, conversation] as const;

const MESSAGES = messageDescriptorMap({
  unreachable: {
    id: 'useDm17.unreachable',
    defaultMessage: "This conversation isn't reachable over private DMs yet.",
  },
  onlyOwnEditable: {
    id: 'useDm17.onlyOwnEditable',
    defaultMessage: 'Only your own messages can be edited',
  },
});

const STALE_MS = 10_000;
const NO_ROWS: readonly Dm17RumorRow[] = [];

/** One conversation as stored on the device, with all actions in it. */
export function useDm17Conversation(key: DmConversationKey | undefined, focusMessageId?: string): Dm17Conversation {
  const queryClient = useQueryClient();
  const context = useDm17Context();
  const delivery = useDmDelivery(context);
  const self = useCurrentUser().user?.pubkey;
  const { emojis } = useCustomEmojis();
  const peers = key ? splitPeerKey(key) : [];
  const recipients = key && self ? recipientsOf(key, self) : [];
  const inboxes = usePeerDmRelays(recipients);
  const canSend =
    delivery !== undefined &&
    peers.length > 0 &&
    (delivery.ownRelays.length > 0 || recipients.some((peer) => inboxes.get(peer)?.length));

  const isReadable = self !== undefined && key !== undefined;
  const { data: thread, isLoading } = useQuery<DmThread>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmThreadKey(self, key),
    queryFn: isReadable
      ? ({ signal }) => {
          throttledExpiryPurge(self);
          return readThread(self, peers, queryClient.getQueryData(dmThreadKey(self, key)), { signal });
        }
      : skipToken,
    initialData: () => threadSnapshot(self, key),
    initialDataUpdatedAt: 0,
    staleTime: STALE_MS,
    structuralSharing: shareThread,
  });
  useThreadSnapshot(self, key, thread);
  useEffect(() => {
    if (!self || !key) return undefined;
    return subscribeOptimisticDmRows(self, (arrived) =>
      queryClient.setQueryData<DmThread>(
        dmThreadKey(self, key),
        (current) => current && withArrivals(current, splitPeerKey(key), arrived),
      ),
    );
  }, [queryClient, self, key]);
  const { data: focused, isLoading: isFocusLoading } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmFocusKey(self, key, focusMessageId),
    queryFn:
      isReadable && focusMessageId
        ? async ({ signal }) => (await findDm17Message(self, focusMessageId, { signal })) ?? null
        : skipToken,
    staleTime: STALE_MS,
  });
  const readTimer = async () => (self ? ((await readDm17Timer(self, peers)) ?? 0) : 0);
  const { data: timer } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmTimerKey(self, key),
    queryFn: isReadable ? readTimer : skipToken,
    staleTime: STALE_MS,
  });
  useInboxScan(context, true);
  useWireScopes((scopes) => {
    if (!key || !scopes.has(dmThreadScope(key))) return;
    for (const queryKey of [dmThreadKey(self, key), dmTimerKey(self, key)]) {
      void queryClient.invalidateQueries({ queryKey });
    }
  });

  const unsent = useSyncExternalStore(subscribeDmOutbox, () => unsentDmsOf(self, key));
  const unsentRows = unsent.flatMap(({ entry }) =>
    entry.rumors.flatMap((rumor) => dm17RowOf(rumor, entry.viewer) ?? []),
  );
  const [foldedMs, setFoldedMs] = useState(nowMs);
  const isFocusHere = focused && joinPeerKey(focused.peers) === key;
  const rows = [...unsentRows, ...(isFocusHere ? [focused] : []), ...(thread?.rows ?? NO_ROWS)];
  const { messages, nextExpiry, reactionsByTarget, timerChanges } = foldConversation(rows, Math.floor(foldedMs / 1000));
  useWakeAt(nextExpiry && nextExpiry * 1000, () => {
    setFoldedMs(nowMs());
    if (self) throttledExpiryPurge(self);
  });
  const older = useOlderRows(context, key, thread);

  const resolveTimer = async () => timer ?? (await readTimer().catch(() => 0));
  const writer = async (): Promise<DmWriter | undefined> => {
    if (!delivery || !canSend) return undefined;
    // Readers hold back messages with a future date. Relay time is nearly always known already, so this rarely waits.
    await relayTimeSettled();
    return { delivery, peers, lifetimeSecs: await resolveTimer(), latest: messages.at(-1) };
  };
  const requireWriter = async (): Promise<DmWriter> => {
    const able = await writer();
    if (!able) throw new Error(translate(MESSAGES.unreachable));
    return able;
  };

  return {
    messages,
    reactionsByTarget,
    timerChanges,
    focus: { isLoading: isFocusLoading, message: focused ?? undefined },
    timer: timer ?? 0,
    resolveTimer,
    async setTimer(seconds) {
      const lifetime = Math.max(0, Math.floor(seconds));
      const able = await writer();
      const lastSecs = Math.max(0, ...timerChanges.map(({ createdAt }) => createdAt));
      if (able && lifetime !== able.lifetimeSecs) await writeTimer(able, lifetime, lastSecs);
    },
    isLoading,
    canSend,
    async send(text, extraTags) {
      const able = await requireWriter();
      const content = text.trim();
      if (content) writeMessage(able, content, extraTags);
      // Lets the message leave before the text box renders again.
      await new Promise<void>(nextTask);
    },
    async sendWebxdc(instanceTopic, content, { lastUpdateSecs, ...info }) {
      writeAppUpdate({ ...(await requireWriter()), lastUpdateSecs }, instanceTopic, content, info);
    },
    async editMessage(id, text) {
      const able = await requireWriter();
      const edited = messages.find(({ rumorId }) => rumorId === id);
      if (edited?.author !== self || edited?.kind !== PRIVATE_MESSAGE_KIND) {
        throw new Error(translate(MESSAGES.onlyOwnEditable));
      }
      const content = text.trim();
      if (content && content !== edited.content.trim()) writeEdit(able, edited, content, emojis);
    },
    async react(id, kind, content, emojiUrl) {
      writeReaction(await requireWriter(), { id, kind }, content, reactionEmojiTags(content, emojiUrl));
    },
    removeReaction: async (id) => writeDeletion(await requireWriter(), id, REACTION_KIND),
    async deleteMessage(id, kind) {
      const able = await writer();
      if (able) await writeDeletion(able, id, kind);
    },
    sendStatusFor: (id) => unsent.find(({ entry }) => entry.id === id)?.status,
    retry: (id) => delivery && retryDm(delivery, id as EventId),
    discard: (id) => delivery && discardDm(delivery, id as EventId),
    ...older,
  };
}

/** Unchanged rows keep their identity. Older rows that were loaded during this read are kept. */
function shareThread(before: unknown, next: unknown): DmThread {
  const [known, read] = [before as DmThread | undefined, next as DmThread];
  const thread = known && known.since < read.since ? joinThreads(known, read) : read;
  return { ...thread, rows: shareRowsByRumorId(known?.rows, thread.rows) as DmThread['rows'] };
}
