import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { forgetDecryptCacheEntry } from '#src/accounts/signers/purge-decrypt-cache.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { isOpenable, type OpenResult, readRumor, readSeal, REFUSED, type Wrap } from './read-message.ts';

interface OpenOptions {
  readonly wrapKind?: number;
  /** False doesn't cache the decrypted texts. Those of expiring messages are never cached. */
  readonly cache?: boolean;
}

/** Decrypts one wrap with the account's signer. Never rejects. */
export async function openGiftWrap(
  wrap: Wrap,
  signer: Signer,
  self: Pubkey,
  { wrapKind, cache = true }: OpenOptions = {},
): Promise<OpenResult> {
  const nowSecs = nowSeconds();
  const { nip44 } = signer;
  if (!nip44 || !isOpenable(wrap, nowSecs, wrapKind)) return REFUSED;
  try {
    const isKept = cache && expirationOf(wrap.tags) === undefined;
    const seal = readSeal(await nip44.decrypt(wrap.pubkey, wrap.content, { cache: isKept }), nowSecs);
    if (!seal) return REFUSED;
    const isSealKept = isKept && expirationOf(seal.tags) === undefined;
    const json = await nip44.decrypt(seal.pubkey, seal.content, { cache: isSealKept });
    const result = readRumor(json, seal, wrap.id, self, nowSecs);
    if (!('row' in result) || !isRemovedMessage(result.row.rumorId)) return result;
    await Promise.all(
      [wrap, seal].map(({ content, pubkey }) => forgetDecryptCacheEntry(self, 'nip44', pubkey, content)),
    );
    return REFUSED;
  } catch (error) {
    return { unavailable: error };
  }
}
