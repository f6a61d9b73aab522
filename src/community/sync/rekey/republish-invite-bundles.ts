// Invite links lead to the community's keys, so they are brought up to date whenever those change.
import { hexToBytes } from '@noble/hashes/utils.js';
import { buildInviteBundleEvents, buildInviteRevocationEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { communityInviteBundle } from '#src/community/protocol/invites/community-invite-bundle.ts';
import { entryEpoch } from '#src/community/protocol/invites/creator-invite-list.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import type { Community, ControlState, Epoch } from '#src/community/protocol/types.ts';
import { sendToRelays } from './send-key-rumor.ts';
import { findSeveredEpoch } from './severed-epoch.ts';
import type { KeyAccess } from './types.ts';

const epochOf = (link: InviteLinkEntry): Epoch => BigInt(entryEpoch(link));

/**
 * Makes the account's own links into a community lead to its present keys. Links that are older than any cut stay as they
 * are: whoever was cut off may hold one. `severedEpoch`: somebody has just been cut off with that root epoch, and the
 * links from before it lead nowhere from now on.
 */
export async function republishInviteBundles(
  { loadOwnInviteLinks, pool, user }: KeyAccess,
  community: Community,
  { heads, metadata }: Pick<ControlState, 'heads' | 'metadata'>,
  severedEpoch: Epoch = 0n,
): Promise<void> {
  const links = (await loadOwnInviteLinks()).filter(({ community_id }) => community_id === community.idHex);
  const lost = links.filter((link) => epochOf(link) < severedEpoch);
  const kept = links.filter((link) => epochOf(link) >= severedEpoch);
  const oldest = kept.map(epochOf).reduce((first, epoch) => (epoch < first ? epoch : first), community.rootEpoch);
  const lastCut = kept.length > 0 ? await findSeveredEpoch(pool, community, oldest) : oldest;
  const metaVersion = Number(heads.get(community.idHex)?.version ?? 0);
  const bundle = communityInviteBundle(community, user.pubkey, metadata, { metaVersion });
  const current = kept.filter((link) => epochOf(link) >= lastCut);
  const revocations = await Promise.allSettled(
    lost.map(async ({ signer_sk }) => buildInviteRevocationEvent(hexToBytes(signer_sk))),
  );
  const events = [
    ...revocations.flatMap((event) => (event.status === 'fulfilled' ? event.value : [])),
    ...(await buildInviteBundleEvents(bundle, current)),
  ];
  await Promise.all(events.map((event) => sendToRelays(pool, community.relays, event)));
}
