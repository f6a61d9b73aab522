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

/** Where a member's signals go, and who signs them. */
export interface VoicePlace {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  readonly community: Community;
  readonly channel: CommunityChannel;
}

let lastSentMs = 0;

/** The later of two signals counts, also when both are sent in one moment. A clock that was far ahead is forgotten. */
function nextMs(): number {
  const now = nowMs();
  lastSentMs = lastSentMs - now > 1_000 ? now : Math.max(now, lastSentMs + 1);
  return lastSentMs;
}

/** Tells all who can read the channel. Whether a relay has taken it; fails when the signer does. */
export async function publishVoiceSignal(
  { channel, community, pool, user }: VoicePlace,
  kind: number,
  content: string,
  tags: readonly string[][],
): Promise<boolean> {
  const { epoch, group } = channel.current;
  const rumor = buildStreamRumor({
    kind,
    content,
    tags: [...channelBindingTags(channel.idHex, epoch), ...tags],
    pubkey: user.pubkey,
    ms: nextMs(),
  });
  // Not the quiet signer of other signals: whoever is not announced can't be heard.
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, user.signer);
  const wrap = await wrapStreamSeal(seal, group, nowSeconds(), { ephemeral: true });
  const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
  const deliveries = community.relays.map(async (url) => pool.relay(url).event(wrap, { signal }));
  return Promise.any(deliveries).then(
    () => true,
    () => false,
  );
}
