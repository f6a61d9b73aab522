import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';

const RELAY_TIMEOUT_MS = 6_000;

/** Where a member's signals are sent, and who signs them. */
export interface VoicePlace {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  readonly community: Community;
  readonly channel: CommunityChannel;
}

let lastSentMs = 0;

/**
 * The later of two signals wins, so each signal gets a later time than the previous one, even within the same
 * millisecond. If the clock was set back by more than a second, the count starts again from its present time.
 */
function nextMs(): number {
  const now = nowMs();
  lastSentMs = lastSentMs - now > 1_000 ? now : Math.max(now, lastSentMs + 1);
  return lastSentMs;
}

/**
 * Sends a signal to all who can read the channel. Resolves to whether a relay accepted it. Rejects if the signer fails.
 */
export const publishVoiceSignal = async (...signal: Parameters<typeof prepareVoiceSignal>): Promise<boolean> =>
  (await prepareVoiceSignal(...signal))();

/** Returns a function that sends the signal. Members who receive it several times only notice the first. */
export async function prepareVoiceSignal(
  { channel, community, pool, user }: VoicePlace,
  kind: number,
  content: string,
  tags: readonly string[][],
): Promise<() => Promise<boolean>> {
  const { epoch, group } = channel.current;
  const rumor = buildStreamRumor({
    kind,
    content,
    tags: [...channelBindingTags(channel.idHex, epoch), ...tags],
    pubkey: user.pubkey,
    ms: nextMs(),
  });
  // Not `signalSigner`, which gives up on a slow signer: members who aren't announced can't be heard.
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, user.signer);
  return async () => {
    const wrap = await wrapStreamSeal(seal, group, nowSeconds(), { ephemeral: true });
    const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
    const deliveries = community.relays.map(async (url) => pool.relay(url).event(wrap, { signal }));
    return Promise.any(deliveries).then(
      () => true,
      () => false,
    );
  };
}
