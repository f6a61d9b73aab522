// Messages as another member's device would send them, with any timestamp.
import { bytesToHex } from '@noble/hashes/utils.js';
import { inject } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey, deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { buildChannelRumor } from '#src/community/sync/send/build-channel-rumor.ts';
import type { TestRelay } from '../../network/relay.ts';
import { fixedBytes, memberNamed, type MemberName } from '../../network/seed-members.ts';

/** The stream of a public channel, whose key every member has. */
export const channelStream = (name: string) =>
  deriveChannelStreamKey(fixedBytes('root'), fixedBytes(`channel ${name}`), 0n);

/** The stream of the community's control entries. */
export const controlStream = () =>
  deriveControlSignerKey(fixedBytes('control root'), parseHex32(inject('network').communityId), 0);

/** Writes messages by Bob, or by `author`, to be added to relays. */
export async function writeMessages(
  channelName: string,
  messages: readonly {
    readonly text: string;
    readonly ms: number;
    readonly tags?: string[][];
    readonly kind?: number;
  }[],
  author: MemberName = 'bob',
): Promise<NostrEvent[]> {
  const { pubkey, secretKey } = memberNamed(author);
  const stream = channelStream(channelName);
  const channel = { idHex: bytesToHex(fixedBytes(`channel ${channelName}`)) as ChannelId, current: { epoch: 0n } };
  const wraps: NostrEvent[] = [];
  for (const { kind, text, ms, tags } of messages) {
    // Wraps get the current time as their timestamp.
    setClockOffset(ms - Date.now());
    const rumor = buildChannelRumor({ kind, content: text, extraTags: tags }, { channel, sender: pubkey, ms });
    const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, new SecretKeySigner(secretKey));
    wraps.push(await wrapStreamSeal(seal, stream, nowSeconds()));
  }
  resetClockOffset();
  return wraps;
}

/** The texts of the main chat that a member can decrypt from a relay. */
export function chatTextsOn({ events }: TestRelay): string[] {
  const group = channelStream('chat');
  return events.flatMap((event) => {
    if (event.pubkey !== group.pk) return [];
    try {
      return openStreamRumor(event, group).content;
    } catch {
      return [];
    }
  });
}
