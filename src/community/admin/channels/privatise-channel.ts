import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildChannelEditionRaw } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { ChannelKey } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { adoptOwnKeys } from '#src/community/sync/rekey/rekey-channel.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import type { EditBasis } from '../roles/edits/run-edit.ts';
import { changeRights } from '../roles/upholding/uphold-moderation.ts';
import { withPrivateChannel } from '../roles/upholding/with-change.ts';
import { requireChannelManager, requireLiveChannel } from './channel-rights.ts';
import { deliverChannelKey } from './deliver-channel-key.ts';
import { findNextChannelEpoch } from './next-channel-epoch.ts';
import { privateChannelReaders } from './private-channel-readers.ts';

const TEXTS = messageDescriptorMap({
  alreadyPrivate: { id: 'useCommunityActions.alreadyPrivate', defaultMessage: 'This channel is already private.' },
  needsRanked: {
    id: 'useCommunityActions.privatiseNeedsRanked',
    defaultMessage: 'Making a channel private needs the community on ranked roles. Switch to ranked roles first.',
  },
});

/**
 * Gives a public channel its own key, for the members whose roles allow it. Existing messages stay readable for
 * everyone. If this fails, the channel stays public. The new key then stays in the account's list, and the next attempt
 * creates another.
 */
export const privatiseChannel = (
  access: CommunityAccess,
  { channelIdHex }: { readonly channelIdHex: ChannelId },
): Promise<{ readonly minted: ChannelKey }> => {
  const preview = ({ state }: EditBasis) => withPrivateChannel(state, channelIdHex, access.user.pubkey);
  return changeRights(access, preview, async () => {
    const { changeList, community, pool, user } = access;
    const state = await newestControlState(community);
    const { isPrivate, metadata, name } = requireLiveChannel(state, channelIdHex);
    if (isPrivate) throw new Error(translate(TEXTS.alreadyPrivate));
    requireChannelManager(state, user.pubkey);
    if (!state.rankedRoster) throw new Error(translate(TEXTS.needsRanked));

    const id = parseHex32(channelIdHex);
    const epoch = await findNextChannelEpoch(access, id);
    const minted: ChannelKey = { id, key: randomKey32(), epoch, name, priors: [] };
    await adoptOwnKeys(changeList, community.idHex, [minted]);
    const fields = nextEditionFields(state, community.id, user.pubkey, channelIdHex);
    const recipients = privateChannelReaders(state, channelIdHex, user.pubkey);
    await deliverChannelKey(access, { key: minted, recipients, authority: fields.authority });
    const prevHex = fields.prevHash && bytesToHex(fields.prevHash);
    const extras = { creator: user.pubkey, publicUntil: nowMs() };
    const content = sealPrivateChannelMetadata(metadata, minted.key, id, epoch, prevHex, extras);
    await publishControlEdition(pool, community, user.signer, buildChannelEditionRaw(id, content, fields));
    return { minted };
  });
};
