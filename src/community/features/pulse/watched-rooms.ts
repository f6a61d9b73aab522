import type { Pubkey } from '#src/core/contracts/ids.ts';
import { canJoinVoiceChannel } from '#src/community/protocol/rules/voice-access.ts';
import type { CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { isPublicChannel } from '../shared-place.ts';

/** Voice channels that all members may join, including the user. */
export const watchedRooms = (
  channels: readonly CommunityChannel[],
  control: ControlState | undefined,
  me: Pubkey | undefined,
): CommunityChannel[] =>
  channels.filter(
    (channel) =>
      channel.view === 'voice' &&
      me !== undefined &&
      isPublicChannel(channel, control?.roster) &&
      canJoinVoiceChannel(control, channel.idHex, channel.isPrivate, me),
  );
