import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelKind } from '#src/core/contracts/channel-kinds.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildChannelEdition, buildChannelEditionRaw } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { mayWriteChannelSync } from '#src/community/protocol/roster/may-write-overwrite.ts';
import { setChannelGitRepositories } from '#src/community/protocol/rules/channel-git.ts';
import { applyTopicDetails, type TopicDetails } from '#src/community/protocol/rules/topic-metadata.ts';
import type { ChannelKey, ChannelMetadata, ControlState, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { withChannelView } from '#src/community/sync/channels/legacy-placement.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { adoptOwnKeys } from '#src/community/sync/rekey/rekey-channel.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { planSetSync } from '../roles/ranked/plan-channel-permissions.ts';
import { planAccessRole } from './access-role.ts';
import { channelNameOf } from './channel-name.ts';
import { newAttachment, type RepositoryInput } from './channel-repositories.ts';
import { requireChannelManager } from './channel-rights.ts';
import { deliverChannelKey } from './deliver-channel-key.ts';
import { requireShortDescription, requireTopicParent } from './topics.ts';

const TEXTS = messageDescriptorMap({
  noSuchCategory: { id: 'rankedWrites.noSuchCategory', defaultMessage: 'No such category.' },
  categoryRulesNeedRoles: {
    id: 'useCommunityActions.categoryRulesNeedRoles',
    defaultMessage:
      'This category sets its own permissions, so a channel in it needs the Manage roles permission over them.',
  },
});

export interface NewChannelInput {
  readonly name: string;
  readonly isPrivate?: boolean;
  readonly view?: ChannelKind;
  /** The category's id. Not available in communities without ranked roles. */
  readonly category?: Hex64;
  readonly topicDetails?: TopicDetails;
  readonly repository?: RepositoryInput;
  /**
   * Only without ranked roles: name of the role that gives access to a private channel. Defaults to the channel's name.
   */
  readonly accessRoleName?: string;
}

export interface CreatedChannel {
  readonly channelIdHex: ChannelId;
  /** The key, if the channel is private. */
  readonly minted?: ChannelKey;
}

export async function createChannel(access: CommunityAccess, input: NewChannelInput): Promise<CreatedChannel> {
  const name = channelNameOf(input.name);
  return runSerialByKey(access.community.idHex, async () => {
    const state = await newestControlState(access.community);
    requireChannelManager(state, access.user.pubkey);
    const metadata = planMetadata(state, access, name, input);
    const id = randomKey32();
    const channelIdHex = bytesToHex(id) as ChannelId;
    if (!metadata.private) {
      const sync = metadata.category && planFirstSync(access, state, channelIdHex, metadata);
      // Published first, so that the channel is never open to members whom the category excludes.
      if (sync) await publishControlEdition(access.pool, access.community, access.user.signer, sync);
      await publishPlain(access, state, id, metadata);
      return { channelIdHex };
    }
    const minted = await publishPrivateChannel(access, state, id, metadata, input.accessRoleName);
    return { channelIdHex, minted };
  });
}

/** Syncs the new channel with its category. `undefined` if the user may not do that and the category has no permissions. */
function planFirstSync(
  { community, user }: CommunityAccess,
  state: ControlState,
  channelIdHex: ChannelId,
  metadata: ChannelMetadata,
): StreamRumor | undefined {
  const channel = { channelIdHex, name: metadata.name, isPrivate: false, deleted: false, metadata };
  const withChannel = { ...state, channels: new Map(state.channels).set(channelIdHex, channel) };
  const edit = { state: withChannel, communityId: community.id, actor: user.pubkey };
  try {
    return planSetSync(edit, new Set(), channelIdHex, metadata.category);
  } catch (error) {
    if (state.roster.overwrites?.some(({ scope }) => scope === metadata.category)) throw error;
    return undefined;
  }
}

/** Saves the key in the account's list before the channel is published. The caller must hold the community's lock. */
export async function publishPrivateChannel(
  access: CommunityAccess,
  state: ControlState,
  id: Uint8Array,
  metadata: ChannelMetadata,
  accessRoleName = '',
): Promise<ChannelKey> {
  const { changeList, community, pool, user } = access;
  const channelId = bytesToHex(id) as ChannelId;
  const epoch = state.rankedRoster ? 1n : 0n;
  const minted: ChannelKey = { id, key: randomKey32(), epoch, name: metadata.name, priors: [] };
  await adoptOwnKeys(changeList, community.idHex, [minted]);
  try {
    if (state.rankedRoster) {
      const fields = nextEditionFields(state, community.id, user.pubkey, channelId);
      await deliverChannelKey(access, { key: minted, recipients: [state.ownerHex], authority: fields.authority });
      const content = sealPrivateChannelMetadata(metadata, minted.key, id, epoch, undefined, { creator: user.pubkey });
      await publishControlEdition(pool, community, user.signer, buildChannelEditionRaw(id, content, fields));
    } else {
      const roleName = accessRoleName.trim() || metadata.name;
      const { edition } = planAccessRole(state, community.id, user.pubkey, channelId, roleName);
      await publishControlEdition(pool, community, user.signer, edition);
      await publishPlain(access, state, id, metadata);
    }
    return minted;
  } catch (error) {
    // The list keeps every key that any device still has, unless it is marked as lost.
    const cuts = [{ id: channelId, epoch: Number(epoch) + 1 }];
    const loss = { type: 'refresh-channels', communityId: community.idHex, channels: [], upsert: true, cuts } as const;
    await changeList(loss).catch(() => {});
    throw error;
  }
}

const publishPlain = (
  { community, pool, user }: CommunityAccess,
  state: ControlState,
  id: Uint8Array,
  metadata: ChannelMetadata,
): Promise<void> => {
  const fields = nextEditionFields(state, community.id, user.pubkey, id);
  return publishControlEdition(pool, community, user.signer, buildChannelEdition(id, metadata, fields));
};

function planMetadata(
  state: ControlState,
  { community, user }: CommunityAccess,
  name: string,
  { category, isPrivate = false, repository, topicDetails, view = 'chat' }: NewChannelInput,
): ChannelMetadata {
  let metadata = withChannelView({ name, private: isPrivate }, view);
  if (topicDetails) {
    requireTopicParent(community, state, undefined, topicDetails.parentId);
    requireShortDescription(topicDetails);
    metadata = applyTopicDetails(metadata, topicDetails);
  }
  if (category && state.rankedRoster) {
    metadata = { ...metadata, category: requireCategory(state, user.pubkey, category.toLowerCase(), isPrivate) };
  }
  return repository ? setChannelGitRepositories(metadata, [newAttachment(repository, nowSeconds())]) : metadata;
}

/** A public channel is synced with the category's permissions, so its creator must be allowed to change them. */
function requireCategory(state: ControlState, actor: Pubkey, category: Hex64, isPrivate: boolean): Hex64 {
  const { categories, ownerHex, roster } = state;
  if (categories?.get(category)?.deleted !== false) throw new Error(translate(TEXTS.noSuchCategory));
  const hasRules = !isPrivate && roster.overwrites?.some(({ scope }) => scope === category);
  if (hasRules && !mayWriteChannelSync(roster, ownerHex, actor, [category], () => 0n)) {
    throw new Error(translate(TEXTS.categoryRulesNeedRoles));
  }
  return category;
}
