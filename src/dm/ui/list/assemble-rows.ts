// Assembles the list of conversations from all sources: new and old-style messages on this device, the account's other
// devices, and conversations that the user has just opened.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isNoteToSelf, joinPeerKey, splitPeerKey } from '../../conversation-key.ts';
import type { DmIndexEntry } from '../../index/index-entries.ts';
import type { Nip04ConversationSummary } from '../../legacy/types.ts';
import { arrivalTimeOf } from '../../protocol/rumor.ts';
import type { LatestMarker } from '../../side/closed-conversations.ts';
import type { Dm17ConversationRow, DmConversationKey } from '../../types.ts';

/** The newest message on this device. */
export interface LatestMessage {
  readonly id: string;
  readonly pubkey: string;
  /** When it arrived, in unix seconds. */
  readonly created_at: number;
  readonly tags: string[][];
}

export interface ConversationListRow {
  readonly key: DmConversationKey;
  readonly peers: readonly Pubkey[];
  readonly latest?: LatestMessage | undefined;
  /** The newest message according to the list that the account's devices share. */
  readonly indexedLatest?: DmIndexEntry['latest'] | undefined;
  /** The text of `latest`, if it is already decrypted. */
  readonly plaintext?: string | undefined;
  /** Whether the account has written in the conversation. */
  readonly mine: boolean;
}

export interface ConversationSources {
  readonly old: readonly Pick<Nip04ConversationSummary, 'peer' | 'latest' | 'mine'>[];
  readonly conversations: readonly Dm17ConversationRow[];
  readonly index: readonly DmIndexEntry[];
  readonly muted: ReadonlySet<string>;
  /** `mine`: whether the account has written in the conversation. */
  readonly isKnownConversation: (peers: readonly Pubkey[], mine: boolean) => boolean;
  /** Opened before they had any messages, oldest first. */
  readonly started: readonly DmConversationKey[];
  readonly active: DmConversationKey | undefined;
  readonly self: Pubkey | undefined;
}

export interface ConversationRows {
  readonly inbox: readonly ConversationListRow[];
  /** From strangers that the account hasn't answered. */
  readonly requests: readonly ConversationListRow[];
}

export function assembleConversationRows(sources: ConversationSources): ConversationRows {
  const { active, isKnownConversation, muted, self, started } = sources;
  const rows = rowsByKey(sources);
  const inbox: ConversationListRow[] = [];
  const requests: ConversationListRow[] = [];
  // The sort is stable, so rows with equal times keep their order.
  for (const row of [...rows.values()].toSorted((a, b) => rowTime(b) - rowTime(a))) {
    if (isKnownConversation(row.peers, row.mine)) inbox.push(row);
    else if (row.latest) requests.push(row);
  }
  const isBare = (key: DmConversationKey) => !isNoteToSelf(key, self) && !rows.has(key);
  const isMuted = (key: DmConversationKey) => splitPeerKey(key).every((peer) => muted.has(peer));
  const opened = started.filter((key) => key !== active && isBare(key) && !isMuted(key)).toReversed();
  if (active && isBare(active)) opened.unshift(active);
  return { inbox: [...opened.map(bareRow), ...inbox], requests };
}

/** A conversation without messages. */
export const bareRow = (key: DmConversationKey): ConversationListRow => ({
  key,
  peers: splitPeerKey(key),
  mine: false,
});

/** The newest known message, as needed for closing the conversation. */
export function latestMarkerOf({ indexedLatest, latest }: ConversationListRow): LatestMarker | undefined {
  if (latest && latest.created_at >= (indexedLatest?.createdAt ?? 0)) return latest;
  return indexedLatest && { id: indexedLatest.id, created_at: indexedLatest.createdAt };
}

const rowTime = (row: ConversationListRow): number => latestMarkerOf(row)?.created_at ?? 0;

function rowsByKey({ conversations, index, isKnownConversation, muted, old }: ConversationSources) {
  const rows = new Map<DmConversationKey, ConversationListRow>();
  for (const { latest, mine, peer } of old) {
    const key = joinPeerKey([peer]);
    if (!muted.has(peer)) rows.set(key, { key, peers: [peer], latest, mine });
  }
  for (const { key, latest, mine, peers } of conversations) {
    const known = rows.get(key);
    const written = mine || known?.mine === true;
    const { author: pubkey, content: plaintext, rumorId: id, tags } = latest;
    const created_at = arrivalTimeOf(latest);
    const isOlder = known?.latest !== undefined && known.latest.created_at >= created_at;
    rows.set(key, {
      ...(isOlder ? known : { key, peers, latest: { id, pubkey, created_at, tags }, plaintext }),
      mine: written,
    });
  }
  for (const { key, latest: indexedLatest, mine } of index) {
    const known = rows.get(key);
    const peers = splitPeerKey(key);
    const written = mine || known?.mine === true;
    if (peers.every((peer) => muted.has(peer))) continue;
    // Another device may know conversations with strangers. They only appear here once their messages have arrived.
    if (!known && !isKnownConversation(peers, written)) continue;
    rows.set(key, { ...(known ?? { key, peers }), indexedLatest, mine: written });
  }
  return rows;
}
