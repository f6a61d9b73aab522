import { nowSeconds } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { signalSigner } from '#src/accounts/signers/signal-signer.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { TYPING_KIND } from '#src/core/nostr/kinds.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { resolveWriterBinding } from '#src/community/sync/keys/writer-binding.ts';
import type { ChannelSender } from '#src/community/sync/send/channel-sender.ts';

const RELAY_TIMEOUT_MS = 6_000;

/**
 * Tells the channel that the member was typing at this time. Others ignore the signal if a later message has arrived.
 * Resolves when all relays have answered, even with errors.
 */
export async function sendTypingSignal(
  pool: Pick<RelayPool, 'relay'>,
  { channel, community, state, user }: Pick<ChannelSender, 'channel' | 'community' | 'state' | 'user'>,
  history: GuestbookHistory | undefined,
  typedMs: number,
): Promise<void> {
  const { epoch, group } = channel.current;
  const binding = resolveWriterBinding(group, TYPING_KIND, state, community.id, channel.idHex, user.pubkey, history);
  if (!binding) return;
  const rumor = buildStreamRumor({
    kind: TYPING_KIND,
    content: '',
    tags: [...channelBindingTags(channel.idHex, epoch), ...binding.tags],
    pubkey: user.pubkey,
    ms: typedMs,
  });
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, signalSigner(user));
  const wrap = await wrapStreamSeal(seal, binding.group, nowSeconds(), { ephemeral: true });
  await Promise.allSettled(
    community.relays.map((url) => pool.relay(url).event(wrap, { signal: AbortSignal.timeout(RELAY_TIMEOUT_MS) })),
  );
}
