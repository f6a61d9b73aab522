import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { MAX_CATEGORIES } from '#src/community/protocol/fold/kinds/categories.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import type { ChannelKey, ChannelMetadata, FoldedChannel, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { groupChannelsByCategory } from '#src/community/sync/channels/channel-categories.ts';
import { compareChannelsByPosition } from '#src/community/sync/channels/channel-order.ts';
import {
  legacyCategoryName,
  legacyChannelPosition,
  withLegacyCategory,
  withLegacyPosition,
} from '#src/community/sync/channels/legacy-placement.ts';
import { categoryEdition } from '../ranked/plan-categories.ts';
import { newEntityId, type RankedEdit, rankedEdition } from '../ranked/ranked-edit.ts';
import { refusal } from '../ranked/refusals.ts';

export interface RankedLayout {
  readonly rumors: readonly StreamRumor[];
  /** Private channels that stay unchanged, because the owner lacks their keys. */
  readonly unfiled: readonly ChannelId[];
}

/** Creates category records, and assigns each channel its position in one. */
export function planRankedChannelLayout(edit: RankedEdit, heldPrivateChannels: readonly ChannelKey[]): RankedLayout {
  const channels = [...edit.state.channels.values()]
    .filter(({ deleted, sealed }) => !deleted && !sealed)
    .map((channel) => ({
      channel,
      name: channel.name,
      position: legacyChannelPosition(channel.metadata),
      categoryId: undefined,
    }))
    .sort(compareChannelsByPosition);
  const { categories, uncategorized } = groupChannelsByCategory(channels, ({ channel }) =>
    legacyCategoryName(channel.metadata),
  );
  if (categories.length > MAX_CATEGORIES) throw refusal('tooManyCategories', { max: MAX_CATEGORIES });

  const keys = new Map(heldPrivateChannels.map((key) => [bytesToHex(key.id), key]));
  const unfiled: ChannelId[] = [];
  const file = (group: typeof channels, category?: Hex64): StreamRumor[] => {
    const positions = rankKeys(group.length);
    return group.flatMap(({ channel }, index) => {
      const metadata = filedMetadata(channel.metadata, positions[index], category);
      const content = contentOf(edit, channel, metadata, keys.get(channel.channelIdHex));
      if (content !== undefined) return rankedEdition(edit, EDITION.channel, channel.channelIdHex, content);
      unfiled.push(channel.channelIdHex);
      return [];
    });
  };
  const categoryKeys = rankKeys(categories.length);
  const rumors = [
    ...file([...uncategorized]),
    ...categories.flatMap((group, index) => {
      const idHex = newEntityId();
      const { name } = group;
      return [
        categoryEdition(edit, idHex, { name, position: categoryKeys[index], extra: {} }),
        ...file([...group.channels], idHex),
      ];
    }),
  ];
  return { rumors, unfiled };
}

function filedMetadata(metadata: ChannelMetadata, position?: string, category?: Hex64): ChannelMetadata {
  const { category: _, position: __, ...rest } = withLegacyPosition(withLegacyCategory(metadata));
  return { ...(rest as ChannelMetadata), ...(category && { category }), ...(position && { position }) };
}

/** `undefined` for a private channel without a key to encrypt the metadata. */
function contentOf(
  { state }: RankedEdit,
  { channelIdHex, isPrivate }: FoldedChannel,
  metadata: ChannelMetadata,
  key: ChannelKey | undefined,
): string | undefined {
  if (!isPrivate) return JSON.stringify(metadata);
  const head = state.heads.get(channelIdHex);
  return key && sealPrivateChannelMetadata(metadata, key.key, key.id, key.epoch, head && bytesToHex(head.hash));
}

function rankKeys(count: number): readonly string[] {
  const keys: string[] = [];
  while (keys.length < count) {
    const key = rankKeyBetween(keys.at(-1));
    if (key === undefined) throw refusal('noRoomCategory');
    keys.push(key);
  }
  return keys;
}
