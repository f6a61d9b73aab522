// Opening wraps with the account's own key, one after another, as a worker does it.
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { ConversationKeys } from '#src/accounts/signers/conversation-keys.ts';
import { decryptNip44 } from '#src/core/nostr/nip44.ts';
import { isOpenable, type OpenResult, readRumor, readSeal, REFUSED, type Wrap } from '../../protocol/read-letter.ts';

/** Who reads, and when. */
interface Reader {
  readonly self: string;
  readonly secretKey: Uint8Array;
  readonly nowSecs: number;
}

/** What a worker is asked; it answers with one result for each wrap, in their order. */
export interface LettersJob {
  readonly id: number;
  readonly reader: Reader;
  readonly wraps: readonly Wrap[];
}

/** Of the people who have written; the key of a wrap is never seen again. */
let known: { readonly self: string; readonly keys: ConversationKeys } | undefined;

export function openLetter(wrap: Wrap, { nowSecs, secretKey, self }: Reader): OpenResult {
  if (!isOpenable(wrap, nowSecs)) return REFUSED;
  if (known?.self !== self) known = { self, keys: new ConversationKeys() };
  try {
    const seal = readSeal(decryptNip44(getConversationKey(secretKey, wrap.pubkey), wrap.content), nowSecs);
    if (!seal) return REFUSED;
    const json = decryptNip44(known.keys.get(secretKey, seal.pubkey), seal.content);
    return readRumor(json, seal, wrap.id, self, nowSecs);
  } catch {
    return REFUSED; // Not meant for this account, or damaged: anybody can send such a thing.
  }
}
