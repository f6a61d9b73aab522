import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { normalizeBrokerUrl } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { EncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { buildChannelEdition, buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { DEFAULT_EVERYONE_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, CommunityMetadata } from '#src/community/protocol/types.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { vouchForRoot } from '#src/community/sync/rekey/vouch-for-root.ts';
import { publishPrivateChannel } from '../channels/create-channel.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { savePendingGuestbookJoin } from '../guestbook/pending-guestbook-joins.ts';
import { publishGuestbookJoin } from '../guestbook/publish-guestbook-join.ts';
import { preferSecureRelays } from '../join/relay-usability.ts';
import { resumeRankedSwitch, startRankedSwitch } from '../roles/switch/ranked-switch.ts';

const TEXTS = messageDescriptorMap({
  signInToCreate: {
    id: 'useCommunityActions.signInToCreate',
    defaultMessage: 'Sign in to start an encrypted community.',
  },
  signerUnsupported: {
    id: 'useCommunityActions.signerNoEncryptedCommunities',
    defaultMessage: "Your way of signing in can't start a community, since it can't encrypt.",
  },
  nameRequired: { id: 'useCommunityActions.nameRequired', defaultMessage: 'Name your community first.' },
});
const MESSAGE_LIFETIME_SECS = 2_592_000;
const MAX_BROKERS = 5;
const SWITCH_TRIES = 2;

export interface NewCommunityInput {
  readonly name: string;
  readonly relays: readonly string[];
  /** The servers for the community's calls. */
  readonly avBrokers?: readonly string[];
  /** How long messages are kept: 0 for ever, 30 days by default. */
  readonly messageExpirationSecs?: number;
  /** The name of the channel that all members can read; "general" by default. */
  readonly firstChannel?: string;
  readonly description?: string;
  readonly icon?: EncryptedImageRef;
  readonly banner?: EncryptedImageRef;
}

export interface CreatedCommunity {
  readonly communityId: CommunityId;
  readonly name: string;
}

/** Founds a community with a channel for all members and one that only its owner can read. */
export async function createCommunity(
  { changeList, pool, user }: Pick<CommunityAccess, 'changeList' | 'pool'> & Partial<Pick<CommunityAccess, 'user'>>,
  input: NewCommunityInput,
): Promise<CreatedCommunity> {
  if (!user) throw new Error(translate(TEXTS.signInToCreate));
  if (!user.signer.nip44) throw new Error(translate(TEXTS.signerUnsupported));
  const name = input.name.trim();
  if (!name) throw new Error(translate(TEXTS.nameRequired));

  const { community, generalChannelId } = freshCommunity(name, user.pubkey, preferSecureRelays(input.relays));
  const { id, idHex, relays } = community;
  const fields = { version: 1, actorPubkey: user.pubkey, createdAtSecs: nowSeconds() };
  const metadata = metadataOf(community, input);
  await publishControlEdition(pool, community, user.signer, buildMetadataEdition(id, metadata, fields));
  const forAll = { name: input.firstChannel ?? 'general', private: false };
  const general = buildChannelEdition(generalChannelId, forAll, fields);
  await publishControlEdition(pool, community, user.signer, general);
  // If this fails, the owner's device repeats it at the next visit.
  await vouchForRoot({ pool, user }, community, { heads: new Map(), ownerHex: user.pubkey }).catch(() => {});
  await tryRankedRoles({ community, pool, user });

  const material = joinMaterialFromCommunity(community, { relays });
  const joinedMs = nowMs();
  await changeList({
    type: 'add',
    entry: { community_id: idHex, seed: material, current: material, added_at: joinedMs },
  });
  await addPrivateChannel({ changeList, community, pool, user });
  savePendingGuestbookJoin({ viewer: user.pubkey, communityIdHex: idHex, ms: joinedMs });
  void publishGuestbookJoin(pool, community, user.signer, user.pubkey);
  return { communityId: idHex, name };
}

function metadataOf(
  { name, relays }: Community,
  { avBrokers = [], banner, description = '', icon, messageExpirationSecs = MESSAGE_LIFETIME_SECS }: NewCommunityInput,
): CommunityMetadata {
  const brokers = avBrokers.flatMap((url) => normalizeBrokerUrl(url) ?? []).slice(0, MAX_BROKERS);
  const lifetimeSecs = Math.floor(messageExpirationSecs);
  return {
    name,
    relays,
    ...(brokers.length > 0 && { av_brokers: brokers }),
    ...(description.trim() && { description: description.trim() }),
    ...(icon && { icon }),
    ...(banner && { banner }),
    ...(lifetimeSecs > 0 && { message_expiration: lifetimeSecs }),
  };
}

/** If this fails, the community works without ranked roles. */
async function tryRankedRoles(access: Pick<CommunityAccess, 'community' | 'pool' | 'user'>): Promise<void> {
  const { community } = access;
  const activate = async () => {
    const state = await newestControlState(community);
    if (state.rankedRoster) await resumeRankedSwitch(access);
    else await startRankedSwitch(access, state, DEFAULT_EVERYONE_PERMISSIONS);
  };
  for (let attempt = 1; attempt <= SWITCH_TRIES; attempt++) {
    try {
      await runSerialByKey(community.idHex, activate);
      return;
    } catch (error) {
      const label = community.idHex.slice(0, 8);
      syncLog('control', `${label}: the new community's switch to ranked roles failed: ${reasonOf(error)}`);
    }
  }
}

/** If this fails, the community exists without the private channel. */
async function addPrivateChannel(access: CommunityAccess): Promise<void> {
  const { community } = access;
  try {
    await runSerialByKey(community.idHex, async () => {
      const state = await newestControlState(community);
      await publishPrivateChannel(access, state, randomKey32(), { name: 'private', private: true });
    });
  } catch (error) {
    syncLog('control', `${community.idHex.slice(0, 8)}: no private channel: ${reasonOf(error)}`);
  }
}
