// Proof of work (NIP-13). Relays may require it to make flooding expensive.
import { getPublicKey } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { lazyModule } from '#src/core/waves.ts';
import { getPowDifficulty, parsePowDifficulty } from './pow-difficulty.ts';
import { signWithSecretKey } from './sign-with-secret-key.ts';

/** Seals, logins and similar events are only sent inside other events or to a single recipient. */
const POW_EXEMPT_KINDS: ReadonlySet<number> = new Set([13, 9_734, 20_013, 20_014, 22_242, 24_242, 27_235]);

/** Most communities need no proof of work. */
const loadSearch = lazyModule('page', () => import('./find-nonce.ts'));

/** Adds proof of work to a template. A nonce tag with a higher target is respected. */
export async function powPrepare(template: EventTemplate, pubkey: string): Promise<EventTemplate> {
  if (POW_EXEMPT_KINDS.has(template.kind)) return template;
  const asked = parsePowDifficulty(template.tags.find(isNonce)?.[2]) ?? 0;
  return minePow(template, pubkey, Math.max(getPowDifficulty(), asked));
}

/** The work is only valid for this author, because the id includes the public key. */
export async function minePow(
  template: EventTemplate,
  pubkey: string,
  targetBits = getPowDifficulty(),
): Promise<EventTemplate> {
  const tags = template.tags.filter((tag) => !isNonce(tag));
  if (targetBits <= 0) return tags.length === template.tags.length ? template : { ...template, tags };
  const { findNonce } = await loadSearch();
  const nonce = await findNonce({ ...template, tags }, pubkey, targetBits);
  return { ...template, tags: [...tags, ['nonce', nonce, String(targetBits)]] };
}

/** Signs with a key that the app holds itself, and adds the usual proof of work, or `leastBits` if that is more. */
export async function finalizeWithPow(
  template: EventTemplate,
  secretKey: Uint8Array,
  leastBits = 0,
): Promise<NostrEvent> {
  const pubkey = getPublicKey(secretKey);
  const mined = await minePow(template, pubkey, Math.max(getPowDifficulty(), leastBits));
  return signWithSecretKey(mined, secretKey, pubkey);
}

const isNonce = ([name]: readonly string[]): boolean => name === 'nonce';
