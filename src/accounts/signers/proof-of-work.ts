// Proof of work (NIP-13). Relays may require it to make flooding expensive.
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { getPublicKey } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { nextTask } from '#src/core/store/next-task.ts';
import { getPowDifficulty, parsePowDifficulty } from './pow-difficulty.ts';
import { signWithSecretKey } from './sign-with-secret-key.ts';

/** Seals, logins and similar events are only sent inside other events or to a single recipient. */
const POW_EXEMPT_KINDS: ReadonlySet<number> = new Set([13, 9_734, 20_013, 20_014, 22_242, 24_242, 27_235]);
const SLICE_MS = 5;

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

export function countLeadingZeroBits(bytes: Uint8Array): number {
  const first = bytes.findIndex((byte) => byte !== 0);
  return first === -1 ? bytes.length * 8 : first * 8 + Math.clz32(bytes[first] ?? 0) - 24;
}

/** Lets the page render and react. */
const yieldToEventLoop = (): Promise<void> => new Promise(nextTask);

const isNonce = ([name]: readonly string[]): boolean => name === 'nonce';

async function findNonce({ created_at, kind, tags, content }: EventTemplate, pubkey: string, targetBits: number) {
  // Only the counter changes between attempts, so everything before it in the serialised event is hashed once.
  const PLACE = 'PLACE';
  const nonceTag = JSON.stringify(['nonce', PLACE, String(targetBits)]);
  const [tagStart = '', tagEnd = ''] = nonceTag.split(PLACE);
  const head = JSON.stringify([0, pubkey, created_at, kind]).slice(0, -1);
  const otherTags = tags.map((tag) => `${JSON.stringify(tag)},`).join('');
  const before = sha256.create().update(utf8ToBytes(`${head},[${otherTags}${tagStart}`));
  const after = utf8ToBytes(`${tagEnd}],${JSON.stringify(content)}]`);

  const hash = before.clone();
  const id = new Uint8Array(32);
  let sliceStartMs = performance.now();
  for (let counter = 0; ; counter++) {
    const nonce = String(counter);
    before._cloneInto(hash).update(utf8ToBytes(nonce)).update(after).digestInto(id);
    if (countLeadingZeroBits(id) >= targetBits) return nonce;
    if (performance.now() - sliceStartMs < SLICE_MS) continue;
    await yieldToEventLoop();
    sliceStartMs = performance.now();
  }
}
