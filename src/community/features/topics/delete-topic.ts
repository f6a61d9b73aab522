import type { ChannelId } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { deleteChannel } from '#src/community/admin/channels/change-channel.ts';
import { type CommunityAccess, newestControlState } from '#src/community/admin/community-access.ts';
import { APP_DATA, appDataLabel } from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { readAppDataPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { foldTopicMoves, moveRulesOf, moveSourcesOf } from './topic-moves.ts';

const IN_USE = messageDescriptor({
  id: 'topics.sourceInUse',
  defaultMessage:
    'This topic holds original messages displayed in other topics. Move them back before deleting the source topic.',
});

/** Rejects if other topics show messages that were written here, or if no relay can be read to find out. */
export async function deleteTopic(
  access: CommunityAccess,
  { channelIdHex }: { readonly channelIdHex: ChannelId },
): Promise<void> {
  const { community, pool } = access;
  const unread = await readAppDataPlane(pool, community, {});
  if (unread === community.relays.length) throw new Error(translate(COMMON_MESSAGES.notLoaded));
  const [stored, control] = await Promise.all([
    loadPlaneRumors(community.idHex, 'appData'),
    newestControlState(community),
  ]);
  const label = appDataLabel(APP_DATA.topicMoves, community.idHex);
  const entries = stored.filter(({ tags }) => tagValue(tags, 'd') === label);
  const rules = moveRulesOf(community.idHex, buildCommunityChannelList(community, control), control);
  if (moveSourcesOf(foldTopicMoves(entries, rules)).has(channelIdHex)) throw new Error(translate(IN_USE));
  await deleteChannel(access, { channelIdHex });
}
