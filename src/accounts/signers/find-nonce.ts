import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import { nextTask } from '#src/core/store/next-task.ts';
import { countLeadingZeroBits } from './leading-zero-bits.ts';

const SLICE_MS = 5;

/** Lets the page render and react. */
const yieldToEventLoop = (): Promise<void> => new Promise(nextTask);

/** Searches for a nonce with which the event's id begins with this many zero bits. */
export async function findNonce(
  { created_at, kind, tags, content }: EventTemplate,
  pubkey: string,
  targetBits: number,
) {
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
