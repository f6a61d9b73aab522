// For tests: sends a message in a channel of a whole community, like a member's device.
import { finalizeEvent } from 'nostr-tools/pure';
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import type { FixtureMember } from '../channel.fixture.ts';

interface MessageFields {
  readonly kind?: number;
  readonly tags?: readonly string[][];
  /** In seconds. Default: now. */
  readonly at?: number;
}

export async function writeInChannel(
  { current, idHex }: CommunityChannel,
  content: string,
  from: FixtureMember,
  { at, kind = CHAT_MESSAGE_KIND, tags = [] }: MessageFields = {},
): Promise<NostrEvent> {
  const allTags = [...channelBindingTags(idHex, current.epoch), ...tags];
  const ms = at === undefined ? deviceMs() : at * 1000;
  const rumor = buildStreamRumor({ kind, content, tags: allTags, pubkey: from.pubkey, ms });
  const signer = { signEvent: async (template: EventTemplate) => finalizeEvent(template, from.sk) };
  return wrapStreamSeal(
    await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, current.group, signer),
    current.group,
    at ?? nowSeconds(),
  );
}
