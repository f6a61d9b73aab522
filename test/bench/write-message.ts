// Writes messages in the main chat of the local network, faster than users could.
import { getEventHash } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { fixedBytes, MEMBERS } from '../network/seed-members.ts';
import { compiledEngine } from '../compiled-engine.ts';

const CONSONANTS = 'bdfgklmnprstvz';
const VOWELS = 'aeiou';

/**
 * The keys are derived from fixed seeds, and the epoch is 0, which must match the epoch in the
 * tags that `writeMessage` adds.
 */
export const stream = deriveChannelStreamKey(fixedBytes('root'), fixedBytes('channel chat'), 0n);
let written = 0;

const oneOf = (letters: string): string => letters[Math.floor(Math.random() * letters.length)] ?? '';
/**
 * Three pairs of a consonant and a vowel, so each word has six letters.
 */
const randomWord = (): string => Array.from({ length: 3 }, () => oneOf(CONSONANTS) + oneOf(VOWELS)).join('');

export interface WrittenMessage {
  readonly text: string;
  readonly wrap: NostrEvent;
}

/**
 * All texts are different, because the app hides repeated messages as spam, and each is newer than the last. `to`
 * contains the channel's keys. Default: those of the main chat.
 */
export async function writeMessage(channelId: ChannelId, ms: number, to = stream): Promise<WrittenMessage> {
  const index = written++;
  // Steps through the members by five, so that neighboring messages have different authors: 0, 5,
  // 10 and so on, wrapped around the list.
  const { pubkey, secretKey } = MEMBERS[(index * 5) % MEMBERS.length]!;
  // The length goes from 4 to 15 words and then starts again, so message 11 has 15 words and
  // message 12 has 4.
  const text = Array.from({ length: 4 + (index % 12) }, randomWord).join(' ');
  const rumor = buildStreamRumor({
    kind: CHAT_MESSAGE_KIND,
    content: text,
    tags: channelBindingTags(channelId, 0n),
    pubkey,
    ms,
  });
  // The author signs the seal inside, while the wrap below is signed with the channel's key.
  // Relays therefore see the channel's public key, not the author's.
  const signEvent = async (template: EventTemplate) => sign(template, pubkey, secretKey);
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, to, { signEvent });
  const content = encryptForStream(to.convKey, JSON.stringify(seal));
  const template = { kind: STREAM_WRAP_KIND, tags: [], created_at: Math.floor(ms / 1000), content };
  return { text, wrap: sign(template, to.pk, to.sk) };
}

/**
 * The id is a hash that covers the public key, so `pubkey` must belong to `sk`. Without a secret
 * key, or if the engine can't sign, the signature is empty and nothing is thrown.
 */
function sign(template: EventTemplate, pubkey: Pubkey, sk: Uint8Array | undefined): NostrEvent {
  const id = getEventHash({ ...template, pubkey });
  return { ...template, pubkey, id, sig: (sk && compiledEngine.sign({ hash: id, sk })) ?? '' };
}
