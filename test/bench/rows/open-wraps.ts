// Opening messages is the price of everything encrypted: decrypt, check the signature, decrypt, check the id.
import { readFileSync } from 'node:fs';
import { decrypt } from 'nostr-tools/nip44';
import { finalizeEvent, generateSecretKey, getEventHash, getPublicKey, verifyEvent } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { openSecp256k1 } from '#src/core/relay/secp256k1-module.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { CHAT_MESSAGE_KIND, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';

const MESSAGES = 200;
const AUTHORS = 20;

const engine = await openSecp256k1(readFileSync('node_modules/nostr-wasm/public/out/secp256k1.wasm'));
const stream = deriveChannelStreamKey(randomKey32(), randomKey32(), 1);
const authors = Array.from({ length: AUTHORS }, () => generateSecretKey());
const wraps = await Promise.all(Array.from({ length: MESSAGES }, (_, index) => wrapMessage(index)));

async function wrapMessage(index: number): Promise<NostrEvent> {
  const sk = authors[index % AUTHORS] ?? generateSecretKey();
  const rumor = buildStreamRumor({
    kind: CHAT_MESSAGE_KIND,
    content: `message ${index}: ${'some words of a chat '.repeat(index % 10)}`,
    tags: channelBindingTags('4d'.repeat(32) as ChannelId, 1n),
    pubkey: getPublicKey(sk) as Pubkey,
    ms: 1_700_000_000_000 + index,
  });
  const signEvent = async (template: EventTemplate) => finalizeEvent(template, sk);
  return wrapStreamSeal(await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, { signEvent }), stream);
}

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
      demand(
        engine.isHashOf(JSON.stringify([0, seal.pubkey, seal.created_at, seal.kind, seal.tags, seal.content]), seal.id),
      );
      demand(engine.verify(seal));
      finish();
    }
  },

  theirs(): void {
    for (const wrap of wraps) {
      const seal = JSON.parse(decrypt(wrap.content, stream.convKey)) as NostrEvent;
      demand(verifyEvent(seal));
      const rumor = JSON.parse(decrypt(seal.content, stream.convKey)) as Rumor;
      demand(rumor.pubkey === seal.pubkey && getEventHash(rumor) === rumor.id);
    }
  },
};
