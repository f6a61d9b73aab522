import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildChannelEdition, buildChannelEditionRaw } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import {
  type OpenedChannelSeal,
  openPrivateChannelSeal,
  type PrivateChannelExtras,
} from '#src/community/protocol/editions/private-channel-seal.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type {
  ChannelKey,
  ChannelMetadata,
  Community,
  ControlState,
  FoldedChannel,
  StreamRumor,
} from '#src/community/protocol/types.ts';

const TEXTS = messageDescriptorMap({
  sealedUnreadable: {
    id: 'useCommunityActions.sealedUnreadable',
    defaultMessage: "You can't read this private channel's details, so you can't change them.",
  },
  privateKeyMissing: {
    id: 'useCommunityActions.privateKeyMissing',
    defaultMessage: "You don't hold this private channel's key, so you can't change it.",
  },
});

export interface ChannelChange {
  readonly metadata?: (metadata: ChannelMetadata) => ChannelMetadata;
  /** Whether the change deletes the channel or makes it public. */
  readonly outcome?: 'deleted' | 'public';
  /** Defaults to now. */
  readonly createdAtSecs?: number;
}

/** Plans the channel's next edition. Throws a message for the user if they can't read the metadata to be changed. */
export function planChannelEdition(
  state: ControlState,
  community: Pick<Community, 'id' | 'privateChannels'>,
  actor: Pubkey,
  channelId: ChannelId,
  { createdAtSecs, metadata: change = (metadata) => metadata, outcome }: ChannelChange,
): StreamRumor {
  const id = parseHex32(channelId);
  const next = nextEditionFields(state, community.id, actor, channelId);
  const fields = createdAtSecs === undefined ? next : { ...next, createdAtSecs };
  const channel = state.channels.get(channelId);
  const keys = channelKeyOf(community, channelId);
  const seal = (metadata: ChannelMetadata, { epoch, key }: ChannelKey, extras?: PrivateChannelExtras) => {
    const prevHex = fields.prevHash && bytesToHex(fields.prevHash);
    const content = sealPrivateChannelMetadata(metadata, key, id, epoch, prevHex, extras);
    return buildChannelEditionRaw(id, content, fields);
  };

  if (channel?.sealed) {
    // Deleting a channel requires the permission but not its key.
    if (outcome === 'deleted') return buildChannelEditionRaw(id, deletedSeal(state, channel), fields);
    const opened = openedSealOf(community, channel);
    const metadata = change(opened.metadata);
    if (outcome === 'public') return buildChannelEdition(id, { ...metadata, private: false }, fields);
    return seal(metadata, keys!, opened);
  }

  const changed = change(channel?.metadata ?? { name: 'deleted', private: false });
  const metadata = {
    ...changed,
    ...(outcome === 'deleted' && { deleted: true }),
    ...(outcome === 'public' && { private: false }),
  };
  if (!state.rankedRoster || !metadata.private || metadata.deleted) return buildChannelEdition(id, metadata, fields);
  if (!keys) throw new Error(translate(TEXTS.privateKeyMissing));
  return seal(metadata, keys);
}

/** The metadata that the user can read, encrypted or not. */
export const readableChannelMetadata = (
  community: Pick<Community, 'privateChannels'>,
  channel: FoldedChannel,
): ChannelMetadata => (channel.sealed ? openedSealOf(community, channel).metadata : channel.metadata);

const channelKeyOf = (
  { privateChannels }: Pick<Community, 'privateChannels'>,
  channelId: ChannelId,
): ChannelKey | undefined => privateChannels.find(({ id }) => bytesToHex(id) === channelId);

function openedSealOf(
  community: Pick<Community, 'privateChannels'>,
  { channelIdHex, sealed }: FoldedChannel,
): OpenedChannelSeal {
  const keys = channelKeyOf(community, channelIdHex);
  const opened = sealed && keys && openPrivateChannelSeal(sealed, keys);
  if (!opened) throw new Error(translate(TEXTS.sealedUnreadable));
  return opened;
}

/** Keeps the encrypted metadata, so members with the key can still see the channel's name. */
function deletedSeal({ headEditions }: ControlState, { channelIdHex, sealed }: FoldedChannel): string {
  const content = parseJsonObject(headEditions.get(channelIdHex)?.content ?? '') ?? {
    private: true,
    epoch: String(sealed?.epoch),
    sealed: sealed?.sealed,
  };
  return JSON.stringify({ ...content, deleted: true });
}
