// Opening a message is the main cost of encryption: decrypt, check the signature, decrypt again, check the id.
import { decrypt } from 'nostr-tools/nip44';
import { generateSecretKey, getEventHash, getPublicKey, verifyEvent } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { openStreamWrap, type StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { ENCRYPTED_SEAL_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { compiledEngine } from '../../compiled-engine.ts';

const MESSAGES = 10_000;
const AUTHORS = 20;
/** The peer opens only this many, because a run would take minutes otherwise. Its time is scaled up. */
const SAMPLE = 500;

const stream = deriveChannelStreamKey(randomKey32(), randomKey32(), 1);
/**
 * The public keys are derived once here, so writing 10,000 messages doesn't repeat that work.
 */
const authors = Array.from({ length: AUTHORS }, () => {
  const sk = generateSecretKey();
  return { sk, pubkey: getPublicKey(sk) as Pubkey };
});
const wraps: StreamWrap[] = [];
// The messages are written one after another before anything is measured, and both sides read the
// same wraps.
for (let index = 0; index < MESSAGES; index++) wraps.push(await wrapMessage(index));

async function wrapMessage(index: number): Promise<StreamWrap> {
  const { sk, pubkey } = authors[index % AUTHORS]!;
  // The length varies with the last digit of the index: message 13 repeats the phrase three times,
  // message 20 not at all. The times are a millisecond apart.
  const rumor = buildStreamRumor({
    kind: CHAT_MESSAGE_KIND,
    content: `message ${index}: ${'some words of a chat '.repeat(index % 10)}`,
    tags: channelBindingTags('4d'.repeat(32) as ChannelId, 1n),
    pubkey,
    ms: 1_700_000_000_000 + index,
  });
  const signEvent = async (template: EventTemplate): Promise<NostrEvent> => {
    // The template has no author, but the id covers one, so the public key is added before
    // hashing.
    const id = getEventHash({ ...template, pubkey });
    return { ...template, pubkey, id, sig: compiledEngine.sign({ hash: id, sk }) ?? '' };
  };
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, { signEvent });
  // In a channel's stream, the app doesn't check the wrap's own signature.
  const wrap = { kind: STREAM_WRAP_KIND, pubkey: stream.pk, tags: [], created_at: 1_700_000_000 };
  // The wrap borrows the id of its rumor instead of hashing its own fields. The peer reads nothing
  // but its content.
  return { ...wrap, content: encryptForStream(stream.convKey, JSON.stringify(seal)), id: rumor.id };
}

/**
 * Both sides pass their checks through here, so a check that fails stops the run instead of
 * shortening it.
 */
function demand(valid: boolean): void {
  if (!valid) throw new Error('a sound message was refused');
}

export default {
  name: `open ${MESSAGES} messages, one thread`,
  peer: 'nostr-tools',
  atLeast: 1.7,

  ours(): void {
    for (const wrap of wraps) {
      const { seal, finish } = openStreamWrap(wrap, stream);
      // The id is the hash of this array in exactly this order, with a leading zero. Another order
      // would give another id.
      demand(
        compiledEngine.hashOf(JSON.stringify([0, seal.pubkey, seal.created_at, seal.kind, seal.tags, seal.content])) ===
          seal.id,
      );
      // The signature is checked after the id, because it covers only the id. Without the check
      // above, the content could have been changed.
      demand(compiledEngine.verify(seal));
      // The inner layer comes last, after the seal has proved sound.
      finish();
    }
  },

  theirs(): number {
    const startMs = performance.now();
    // The first 500 wraps contain each of the ten lengths equally often, so they represent the
    // whole.
    for (const wrap of wraps.slice(0, SAMPLE)) {
      const seal = JSON.parse(decrypt(wrap.content, stream.convKey)) as NostrEvent;
      // This checks both the id and the signature of the seal.
      demand(verifyEvent(seal));
      const rumor = JSON.parse(decrypt(seal.content, stream.convKey)) as Rumor;
      demand(rumor.pubkey === seal.pubkey && getEventHash(rumor) === rumor.id);
    }
    // The factor is 10,000 / 500 = 20, so 300 ms for the sample count as 6,000 ms.
    return ((performance.now() - startMs) * MESSAGES) / SAMPLE;
  },
};
