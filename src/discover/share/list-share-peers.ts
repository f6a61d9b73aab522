import type { Pubkey } from '#src/core/contracts/ids.ts';
import { parseConversationKey, splitPeerKey } from '#src/dm/conversation-key.ts';
import type { DmConversationKey } from '#src/dm/types.ts';

export interface SharePeer {
  readonly key: DmConversationKey;
  readonly peer: Pubkey;
  readonly isPinned: boolean;
}

/** Includes pinned people without messages. Leaves out groups. */
export function listSharePeers(conversations: readonly DmConversationKey[], pinned: readonly string[]): SharePeer[] {
  const pins = pinned.flatMap((key) => parseConversationKey(key) ?? []);
  const isPinned = (key: DmConversationKey) => pins.includes(key);
  const keys = [...conversations.filter(isPinned), ...pins, ...conversations];
  return [...new Set(keys)].flatMap((key) => {
    const [peer, ...others] = splitPeerKey(key);
    return peer && others.length === 0 ? [{ key, peer, isPinned: isPinned(key) }] : [];
  });
}
