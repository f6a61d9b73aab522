// Decrypts wraps with the account's own key, one after another. Runs in the worker.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { ConversationKeys } from '#src/accounts/signers/conversation-keys.ts';
import { decryptNip44 } from '#src/core/nostr/nip44.ts';
import { isOpenable, type OpenResult, readRumor, readSeal, REFUSED, type Wrap } from '../../protocol/read-message.ts';

/** The account that reads, and the current time. */
interface Reader {
  readonly self: Pubkey;
  readonly secretKey: Uint8Array;
  readonly nowSecs: number;
}

/** A request to the worker, which answers with one result per wrap, in the same order. */
export interface DmsJob {
  readonly id: number;
  readonly reader: Reader;
  readonly wraps: readonly Wrap[];
}

/** Conversation keys of message authors. Keys for wraps aren't kept, because each wrap has a new one. */
let known: { readonly self: Pubkey; readonly keys: ConversationKeys } | undefined;

export function openDm(wrap: Wrap, { nowSecs, secretKey, self }: Reader): OpenResult {
  if (!isOpenable(wrap, nowSecs)) return REFUSED;
  if (known?.self !== self) known = { self, keys: new ConversationKeys() };
  try {
    const seal = readSeal(decryptNip44(getConversationKey(secretKey, wrap.pubkey), wrap.content), nowSecs);
    if (!seal) return REFUSED;
    const json = decryptNip44(known.keys.get(secretKey, seal.pubkey), seal.content);
    return readRumor(json, seal, wrap.id, self, nowSecs);
  } catch {
    return REFUSED; // Not meant for this account, or damaged. Anyone can send such wraps.
  }
}
