import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { withdrawnScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { removeStoredRumors } from '../store/remove-rumors.ts';

/** Removes an unsent message from the device and all tabs. Rejects if the device couldn't remove it. */
export async function withdrawMessage(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  rumorId: EventId,
): Promise<void> {
  await removeStoredRumors(communityIdHex, [rumorId]);
  announceWireScopes([withdrawnScope(channelIdHex, rumorId)]);
}
