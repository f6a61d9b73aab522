// The work between the device's store and the first message on the screen: opening a channel's wraps and making rows of
// their contents. As after a reload, both sides have already checked the signatures. Other benchmarks measure that.
import { decrypt } from 'nostr-tools/nip44';
import { finalizeEvent, generateSecretKey, getEventHash, getPublicKey } from 'nostr-tools/pure';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { CHAT_MESSAGE_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { clearOpenedChatMemo } from '#src/community/sync/opening/opened-wraps.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';

const WRAPS = 1_000;
const AUTHORS = 20;
const MINUTE = 60_000;
const WORDS =
  'we should meet near old harbour tomorrow because weather looks better than last week and boats leave early';

const idHex = '4d'.repeat(32) as ChannelId;
/**
 * The keys are new in each process, so the wraps are written at the start instead of being read
 * from a file.
 */
const group = deriveChannelStreamKey(randomKey32(), randomKey32(), 1);
const channel = { idHex, streams: [{ epoch: 1n, group }] };
const authors = Array.from({ length: AUTHORS }, () => generateSecretKey());
/**
 * Events lie a minute apart and end in the past: the last, number 999, is one minute old.
 */
const startMs = nowMs() - WRAPS * MINUTE;

/** Every fourth event is a reaction to the one before it. */
async function writeChannel(): Promise<Rumor[]> {
  const wraps: Rumor[] = [];
  let lastId = '';
  for (let index = 0; index < WRAPS; index++) {
    // As 7 and 20 share no divisor, all twenty authors take turns: 0, 7, 14, 1, 8 and so on.
    const sk = authors[(index * 7) % AUTHORS] ?? generateSecretKey();
    // Indexes 3, 7, 11 and so on are reactions, 250 of the 1,000.
    const isReaction = index % 4 === 3;
    const rumor = buildStreamRumor({
      kind: isReaction ? REACTION_KIND : CHAT_MESSAGE_KIND,
      content: isReaction ? '+' : sentence(index),
      tags: [...channelBindingTags(idHex, 1n), ...(isReaction ? [['e', lastId]] : [])],
      pubkey: getPublicKey(sk) as Pubkey,
      ms: startMs + index * MINUTE,
    });
    // Only a message can become a target. Event 3 reacts to 2 and event 7 to 6, so no two
    // reactions share a target.
    if (!isReaction) lastId = rumor.id;
    const signEvent = async (template: EventTemplate) => finalizeEvent(template, sk);
    // The outer signature is taken off, because the stored wraps are kept as events without one.
    // The seal inside keeps its own.
    const { sig: _, ...stored } = await wrapStreamSeal(
      await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, { signEvent }),
      group,
      nowSeconds(),
    );
    wraps.push(stored);
  }
  return wraps;
}

/**
 * Makes 2 to 18 words that depend only on the index. For index 1 it takes the places 5, 6 and 9:
 * "harbour tomorrow looks".
 */
function sentence(index: number): string {
  const words = WORDS.split(' ');
  return Array.from({ length: 2 + (index % 17) }, (_, place) => words[(index * 5 + place * place) % words.length]).join(
    ' ',
  );
}

async function openAndFold(): Promise<void> {
  // Otherwise wraps opened in an earlier run could be taken from the memo, and little would be
  // left to measure.
  clearOpenedChatMemo();
  const { messages, reactions } = assembleChatRows(await openChatBatch(wraps, channel), nowSeconds());
  demand(messages.length, reactions.size);
}

function demand(messages: number, reactions: number): void {
  // Of 1,000 wraps, 750 must become messages and 250 must be targets of reactions. Both sides pass
  // through here, so neither can win by dropping events.
  if (messages !== WRAPS * 0.75 || reactions !== WRAPS / 4) throw new Error('a sound message was refused');
}

await loadSignatureEngine();
/**
 * The wraps must exist before the first call of openAndFold, which reads them from here.
 */
const wraps = await writeChannel();
// This run before the measurements shows at once whether all wraps open.
await openAndFold();

export default {
  name: `open and fold ${WRAPS} wraps`,
  peer: 'nostr-tools and a sort',
  atLeast: 1.1,

  ours: openAndFold,

  theirs(): void {
    const rumors = wraps.map((wrap): Rumor => {
      // The same conversation key opens both layers: first the seal in the wrap, then the rumor in
      // the seal.
      const seal = JSON.parse(decrypt(wrap.content, group.convKey)) as NostrEvent;
      const rumor = JSON.parse(decrypt(seal.content, group.convKey)) as Rumor;
      // Three ids are hashed for each wrap, which makes 3,000 in a run.
      const areGenuine = [wrap, seal, rumor].every((event) => getEventHash(event) === event.id);
      // The seal and the rumor must name the same author, or somebody could seal words in the name
      // of another.
      if (!areGenuine || rumor.pubkey !== seal.pubkey) throw new Error('a sound message was refused');
      return rumor;
    });
    const messages = rumors.filter(({ kind }) => kind === CHAT_MESSAGE_KIND);
    // The events are a minute apart, so seconds are enough to put them in order.
    messages.sort((a, b) => a.created_at - b.created_at);
    const reactions = new Map<string | undefined, Rumor[]>();
    for (const rumor of rumors.filter(({ kind }) => kind === REACTION_KIND)) {
      const target = rumor.tags.find(([name]) => name === 'e')?.[1];
      // Reactions are grouped by target, so the size of the map counts targets and not reactions.
      reactions.set(target, [...(reactions.get(target) ?? []), rumor]);
    }
    demand(messages.length, reactions.size);
  },
};
