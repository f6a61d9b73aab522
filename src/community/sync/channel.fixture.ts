// For tests: a channel whose members write as their devices would.
import { bytesToHex } from '@noble/hashes/utils.js';
import { generateSecretKey, getEventHash, getPublicKey } from 'nostr-tools/pure';
import { deviceSeconds } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { openChatBatch } from './opening/open-chat-batch.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { ENCRYPTED_SEAL_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';

export interface FixtureMember {
  readonly sk: Uint8Array;
  readonly pubkey: Pubkey;
}

export function newMember(): FixtureMember {
  const sk = generateSecretKey();
  return { sk, pubkey: getPublicKey(sk) as Pubkey };
}

interface MessageFields {
  readonly kind?: number;
  readonly tags?: string[][];
  readonly from?: FixtureMember;
  /** In seconds. Default: now. */
  readonly at?: number;
  readonly epoch?: bigint;
}

export class ChannelFixture {
  readonly communityIdHex = bytesToHex(randomKey32()) as CommunityId;
  readonly member = newMember();
  readonly #id = randomKey32();
  readonly #secret = randomKey32();
  readonly idHex = bytesToHex(this.#id) as ChannelId;

  stream(epoch = 0n) {
    return { epoch, group: deriveChannelStreamKey(this.#secret, this.#id, epoch) };
  }

  /** The channel as a member with the keys of these epochs sees it. */
  channel(...epochs: readonly bigint[]) {
    const streams = (epochs.length > 0 ? epochs : [0n]).map((epoch) => this.stream(epoch));
    return { idHex: this.idHex, name: 'general', streams };
  }

  /** A sealed message, signed by its author. */
  async seal(content: string, fields: MessageFields = {}): Promise<NostrEvent> {
    const { kind = CHAT_MESSAGE_KIND, tags = [], from = this.member, at = deviceSeconds(), epoch = 0n } = fields;
    const allTags = [...channelBindingTags(this.idHex, epoch), ...tags];
    const rumor = buildStreamRumor({ kind, content, tags: allTags, pubkey: from.pubkey, ms: at * 1000 });
    const signer = { signEvent: async (template: EventTemplate) => signWithSecretKey(template, from.sk, from.pubkey) };
    return sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, this.stream(epoch).group, signer);
  }

  /** Wraps the seal for relays. `at` defaults to the message's own time. */
  wrap(
    seal: NostrEvent,
    { at = seal.created_at, epoch = 0n, kind = STREAM_WRAP_KIND }: Pick<MessageFields, 'at' | 'epoch' | 'kind'> = {},
  ): NostrEvent {
    const { group } = this.stream(epoch);
    const content = encryptForStream(group.convKey, JSON.stringify(seal));
    const wrap = { kind, content, tags: [], created_at: at, pubkey: group.pk };
    // Clients don't check the signature of a wrap, as every reader of the stream could make one.
    return { ...wrap, id: getEventHash(wrap), sig: '0'.repeat(128) };
  }

  /** A message as it looks after it was opened. */
  async row(content: string, fields?: MessageFields): Promise<OpenedRumorRow> {
    const wrap = this.wrap(await this.seal(content, fields), { epoch: fields?.epoch });
    const [row] = await openChatBatch([wrap], this.channel(fields?.epoch ?? 0n));
    if (!row) throw new Error('The message could not be opened');
    return row;
  }
}
