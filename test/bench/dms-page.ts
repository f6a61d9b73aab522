// Runs in a browser. The user has just signed in on a new device, and all private messages arrive at once.
import { encrypt, getConversationKey } from 'nostr-tools/nip44';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { takeDms } from '#src/dm/inbox/take-dms.ts';
import { PRIVATE_MESSAGE_KIND } from '#src/dm/protocol/kinds.ts';
import { buildDmRumor } from '#src/dm/protocol/rumor.ts';
import { countDm17Unread } from '#src/dm/read-marks/count-unread.ts';
import type { Dm17Context } from '#src/dm/types.ts';

const MESSAGES = 10_000;
/**
 * The history is handed over in 20 pages of 500.
 */
const PAGE = 500;
const FRAMES_AT_REST = 120;
const FIRST_SECOND = 1_700_000_000;

const reader = generateSecretKey();
const self = getPublicKey(reader) as Pubkey;
const author = generateSecretKey();
const pubkey = getPublicKey(author);
/** One key for all wraps, which saves time here and changes nothing for the reader. */
const wrapKey = generateSecretKey();
/**
 * A conversation key is the same from both ends, so the reader can derive it from the own secret
 * key and the author's public key. It is computed once here, not once per message.
 */
const sealing = getConversationKey(author, self);
const wrapping = getConversationKey(wrapKey, self);
const wrapPubkey = getPublicKey(wrapKey);

/**
 * Builds one message from the inside out: the rumor is encrypted into a seal from the author, and
 * the seal into a wrap from `wrapKey`. `at` determines the second, the text and the id.
 */
function dm(at: number): NostrEvent {
  const created_at = FIRST_SECOND + at;
  // The length varies from zero to seven repetitions: message 10 has two.
  const content = `message ${at}: ${'some words to a friend '.repeat(at % 8)}`;
  const rumor = buildDmRumor({
    kind: PRIVATE_MESSAGE_KIND,
    content,
    tags: [['p', self]],
    createdAt: created_at,
    pubkey,
  });
  const seal = { kind: SEAL_KIND, pubkey, created_at, tags: [], content: encrypt(JSON.stringify(rumor), sealing) };
  // The number in hex, padded to 64 digits, keeps ids distinct: message 255 gets 62 zeros and
  // `ff`.
  const id = at.toString(16).padStart(64, '0');
  const tags = [['p', self]];
  return {
    id,
    pubkey: wrapPubkey,
    created_at,
    kind: GIFT_WRAP_KIND,
    tags,
    content: encrypt(JSON.stringify(seal), wrapping),
    sig: '',
  };
}

const context = {
  self,
  method: 'nsec',
  signer: {},
  relays: [],
  openSecretKey: async () => reader,
} as unknown as Dm17Context;

async function takeAll(dms: readonly NostrEvent[]): Promise<void> {
  // Each page is awaited before the next one starts, and the oldest messages come first.
  for (let start = 0; start < MESSAGES; start += PAGE) {
    await takeDms(context, dms.slice(start, start + PAGE), { isHistory: true });
  }
  if ((await countDm17Unread(self, [pubkey], 0)) !== MESSAGES) throw new Error('a message was lost');
}

/** The average time per frame while the work lasts, in milliseconds. */
async function drawDuring(isDone: (frames: number) => boolean): Promise<number> {
  // `isDone` is asked before each frame and must be false the first time, or the division would be
  // by zero frames. 120 frames in 2,400 ms give 20 ms.
  const startMs = steadyMs();
  let frames = 0;
  while (!isDone(frames)) {
    await new Promise(requestAnimationFrame);
    frames++;
  }
  return (steadyMs() - startMs) / frames;
}

const drawAtRest = () => drawDuring((frames) => frames >= FRAMES_AT_REST);

async function drawWhileOpening(): Promise<number> {
  // Encrypting happens before the clock starts, so it isn't part of the measured time.
  const dms = Array.from({ length: MESSAGES }, (_, at) => dm(at));
  let isOpened = false;
  // `finally` also runs after a failure, so the frame loop ends in that case too. Awaiting
  // `opening` below then throws the error.
  const opening = takeAll(dms).finally(() => {
    isOpened = true;
  });
  const frameMs = await drawDuring(() => isOpened);
  await opening;
  return frameMs;
}

Object.assign(globalThis, { drawAtRest, drawWhileOpening });
