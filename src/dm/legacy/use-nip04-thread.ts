import { useState, useSyncExternalStore } from 'react';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { dateAfter } from '#src/chat/conversation/date-after.ts';
import { useDmAccount } from '../inbox/use-dm17-context.ts';
import { useDmDelivery } from '../send/use-dm-delivery.ts';
import { chatSnapshotKey, readChatSnapshot, usePersistChatSnapshot } from '../snapshots/chat-snapshots.ts';
import { dmPeerOf } from './legacy-messages.ts';
import {
  discardLegacyMessage,
  type LegacyOutboxEntry,
  legacyOutbox,
  retryLegacyMessage,
  sendLegacyMessage,
  subscribeLegacyOutbox,
} from './legacy-outbox.ts';
import type { PullFloors } from './legacy-source.ts';
import { nip04Rows } from './thread-rows.ts';
import type { Nip04Row, Nip04Thread } from './types.ts';
import { useLegacyMessages } from './use-legacy-messages.ts';
import { useNip04Supported } from './use-nip04-supported.ts';
import { useLegacyTexts } from './use-legacy-texts.ts';

/** The old-style messages with one user. Mount it again (with a `key`) to show another conversation. */
export function useNip04Thread(peer: Pubkey | undefined): Nip04Thread {
  const eventStore = useEventStore();
  const account = useDmAccount();
  const delivery = useDmDelivery(account);
  const self = account?.self;
  const reader = useNip04Supported() ? account : undefined;

  const snapshotKey = self && peer && chatSnapshotKey.dm(self, peer);
  const [snapshot] = useState(() => readChatSnapshot<Nip04Row>(snapshotKey) ?? []);
  const [floors] = useState(floorsOfVisit);
  const stored = useLegacyMessages(reader, peer && { from: [peer], to: peer, floors });
  const events = stored.events.filter((event) => self && dmPeerOf(event, self) === peer);
  const { textOf, ...decrypting } = useLegacyTexts(
    reader,
    events,
    new Map(snapshot.map(({ content, id }) => [id, content])),
  );

  const outbox = useSyncExternalStore(subscribeLegacyOutbox, legacyOutbox);
  const isOwn = (entry: LegacyOutboxEntry) => entry.viewer === self && entry.peer === peer;
  const own = outbox.filter(isOwn);
  const isRead = reader !== undefined && !stored.isLoading;
  const rows = isRead ? nip04Rows(events, own, textOf) : snapshot;
  const messages = rows.filter(({ id }) => !isRemovedMessage(id));
  const readable = messages.flatMap(({ content, created_at, id, isEncrypted, pubkey, status }) =>
    isEncrypted || status ? [] : [{ id, pubkey, created_at, content }],
  );
  usePersistChatSnapshot(snapshotKey, readable, isRead);

  const ready = delivery && reader && peer ? { delivery, peer } : undefined;
  return {
    messages,
    isLoading: stored.isLoading,
    syncing: stored.isPulling && messages.length === 0,
    async send(text, latestSecs) {
      if (!reader) throw new Error('NIP-04 encryption not supported by signer');
      if (!ready) throw new Error('No recipient');
      await relayTimeSettled();
      // `latestSecs` may not include messages written just before this one.
      const written = legacyOutbox()
        .filter(isOwn)
        .map(({ createdAt }) => createdAt);
      const createdAt = dateAfter(Math.max(latestSecs ?? 0, ...written));
      const message = { peer: ready.peer, text: text.trim(), createdAt };
      if (message.text) sendLegacyMessage(ready.delivery, eventStore, message);
    },
    retry(id) {
      const entry = own.find((row) => row.event?.id === id || row.id === id);
      if (delivery && entry?.state === 'failed') retryLegacyMessage(delivery, eventStore, entry.id);
    },
    discard(id) {
      const entry = own.find((row) => row.event?.id === id || row.id === id);
      if (entry?.state === 'failed') void discardLegacyMessage(entry.id);
    },
    loadOlder: stored.loadOlder,
    hasMore: stored.hasMore,
    isLoadingOlder: stored.isLoadingOlder,
    ...decrypting,
    hasEncrypted: messages.some(({ isEncrypted }) => isEncrypted),
  };
}

/** Kept in memory: each visit reads the newest page of every relay once, and afterwards only what is new. */
function floorsOfVisit(): PullFloors {
  const floors = new Map<RelayUrl, number>();
  return { read: (relay) => floors.get(relay), write: (relay, secs) => void floors.set(relay, secs) };
}
