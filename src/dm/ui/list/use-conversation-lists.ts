import { useEffect, useEffectEvent, useState } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { useDm17Conversations } from '../../conversation/use-dm17-conversations.ts';
import { isNoteToSelf, joinPeerKey, splitPeerKey } from '../../conversation-key.ts';
import { useDmIndexEntries, useDmIndexWarmed } from '../../index/merged-index.ts';
import type { Nip04Conversations } from '../../legacy/types.ts';
import { useNip04Conversations } from '../../legacy/use-nip04-conversations.ts';
import { arrivalTimeOf } from '../../protocol/rumor.ts';
import type { MarkedConversation } from '../../side/closed-conversations.ts';
import { useClosedDms } from '../../side/use-closed-dms.ts';
import { useStartedDms } from '../../side/use-started-dms.ts';
import type { DmConversationKey } from '../../types.ts';
import { assembleConversationRows, bareRow, type ConversationListRow, latestMarkerOf } from './assemble-rows.ts';
import { readListRows, useListSnapshot } from './list-rows-snapshot.ts';

export interface ConversationLists {
  /** Conversations with people whom the account knows, and its notes. */
  readonly inbox: readonly ConversationListRow[];
  /** Like `inbox`, including closed conversations. */
  readonly known: readonly ConversationListRow[];
  /** From strangers. */
  readonly requests: readonly ConversationListRow[];
  /** Also true for closed ones. */
  readonly isRequest: (key: DmConversationKey) => boolean;
  /** Whether someone in it is a stranger. Also true until the account's contacts are loaded. */
  readonly isStranger: (key: DmConversationKey) => boolean;
  /**
   * Whether its media must not load automatically. Also true for people who are only known as members of a community.
   */
  readonly isMediaHeld: (key: DmConversationKey) => boolean;
  /** Whether there is nothing to show yet. */
  readonly isLoading: boolean;
  readonly old: Nip04Conversations;
  /** Message requests stay unread. */
  readonly markAllRead: () => void;
}

const NO_ROWS: readonly ConversationListRow[] = [];

/** The conversations as the list shows them. Until everything is loaded, those of the last visit. */
export function useConversationLists(active: DmConversationKey | undefined): ConversationLists {
  const self = useCurrentUser().user?.pubkey;
  const old = useNip04Conversations({ decryptPreviews: useSetting('showDmPreviews') });
  const { conversations, isLoading: isReading } = useDm17Conversations({ interactive: true });
  const index = useDmIndexEntries();
  const isIndexRead = useDmIndexWarmed();
  const { isChosenConversation, isKnownConversation, isLoading: arePeersLoading } = useKnownPeers();
  const { mutedPubkeys: muted, ready: areMutesReady } = useMuteList();
  const { started } = useStartedDms();
  const closed = useClosedDms();
  const { hydrate } = useReadState();
  const [cached] = useState(() => readListRows(self));
  const isLoading = old.isLoading || isReading || arePeersLoading || !areMutesReady || !isIndexRead;

  const rows = assembleConversationRows({
    old: old.conversations,
    conversations,
    index,
    muted,
    isKnownConversation,
    started,
    active,
    self,
  });
  const reopen = useEffectEvent(() => closed.reopenForNewMessages([...rows.inbox, ...rows.requests].map(markOf)));
  useEffect(() => reopen(), [rows]);

  const isOpen = (row: ConversationListRow) =>
    isNoteToSelf(row.key, self) || !closed.isClosed(row.key, latestMarkerOf(row));
  const inbox = rows.inbox.filter(isOpen);
  // Until the account's contacts are loaded, everyone looks like a stranger.
  const requests = arePeersLoading ? NO_ROWS : rows.requests;
  const lastSeen = cached.filter(
    (row) => isOpen(row) && !muted.has(row.latest?.pubkey ?? '') && !row.peers.every((peer) => muted.has(peer)),
  );
  useListSnapshot(self, isLoading ? undefined : inbox, old.previews);

  const written = new Set([...cached, ...rows.inbox, ...rows.requests].flatMap(({ key, mine }) => (mine ? [key] : [])));
  const lastKnown = new Set(isLoading ? cached.map(({ key }) => key) : []);
  const isStranger = (key: DmConversationKey) =>
    !isNoteToSelf(key, self) && !lastKnown.has(key) && !isKnownConversation(splitPeerKey(key), written.has(key));
  const isMediaHeld = (key: DmConversationKey) =>
    !isNoteToSelf(key, self) && !isChosenConversation(splitPeerKey(key), written.has(key));

  const showsCached = isLoading && lastSeen.length > 0;
  const markAllRead = () => {
    const latest = [
      ...old.conversations.map(({ latest: { created_at: at, pubkey }, mine, peer }) => ({
        key: joinPeerKey([peer]),
        peers: [peer],
        author: pubkey,
        at,
        mine,
      })),
      ...conversations.map(({ latest: row, ...rest }) => ({ ...rest, author: row.author, at: arrivalTimeOf(row) })),
    ];
    const read = new Map<string, number>();
    for (const { at, author, key, mine, peers } of latest) {
      if (author === self || !isKnownConversation(peers, mine)) continue;
      read.set(dmReadKey(key), Math.max(at, read.get(dmReadKey(key)) ?? 0));
    }
    // In a single call, because each change writes all read positions.
    hydrate(Object.fromEntries(read));
  };
  return {
    inbox: withNotes(showsCached ? withActive(lastSeen, active, self) : inbox, self),
    known: withNotes(showsCached ? lastSeen : rows.inbox, self),
    requests: requests.filter(isOpen),
    isRequest: (key) => requests.some((row) => row.key === key),
    isStranger,
    isMediaHeld,
    isLoading: isLoading && !showsCached,
    old,
    markAllRead,
  };
}

export const markOf = (row: ConversationListRow): MarkedConversation => ({ key: row.key, latest: latestMarkerOf(row) });

function withActive(
  rows: readonly ConversationListRow[],
  active: DmConversationKey | undefined,
  self: string | undefined,
): readonly ConversationListRow[] {
  const isMissing = active && !isNoteToSelf(active, self) && !rows.some(({ key }) => key === active);
  return isMissing ? [bareRow(active), ...rows] : rows;
}

/** The account's notes are always listed. */
function withNotes(rows: readonly ConversationListRow[], self: string | undefined): readonly ConversationListRow[] {
  if (!self || rows.some(({ key }) => isNoteToSelf(key, self))) return rows;
  return [...rows, { ...bareRow(joinPeerKey([self])), mine: true }];
}
