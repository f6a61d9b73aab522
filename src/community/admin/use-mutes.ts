import { communityLevelKey, groupLevelKey } from '#src/accounts/lists/notification-levels.ts';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';

const tavrineChannelMuteKey = (prefix: string, communityId: string, channelId: ChannelId): string =>
  groupReadKey(`${prefix}:${communityId}`, channelId);

/** Muted communities and channels don't notify. Channels in a muted community are muted too. */
export function useMutes() {
  const { mutedChannels, mutedCommunities } = useSettings(['mutedChannels', 'mutedCommunities']);
  const { getLevel, setLevel } = useNotificationLevels();
  const isMuted = (key: string): boolean => getLevel(key) === 'nothing';
  const toggle = (key: string): void => setLevel(key, isMuted(key) ? undefined : 'nothing');
  return {
    mutedCommunities: new Set(mutedCommunities.map(communityLevelKey)),
    mutedChannels: new Set(mutedChannels),
    isCommunityMuted: (key: string) => isMuted(communityLevelKey(key)),
    isChannelMuted: (server: string, group: string) =>
      isMuted(groupLevelKey(server, group)) || isMuted(communityLevelKey(server)),
    isTavrineChannelMuted: (prefix: string, communityId: string, channelId: ChannelId) =>
      isMuted(tavrineChannelMuteKey(prefix, communityId, channelId)) || isMuted(`${prefix}:${communityId}`),
    toggleCommunityMute: (key: string) => toggle(communityLevelKey(key)),
    toggleChannelMute: (server: string, group: string) => toggle(groupLevelKey(server, group)),
    toggleTavrineChannelMute: (prefix: string, communityId: string, channelId: ChannelId) =>
      toggle(tavrineChannelMuteKey(prefix, communityId, channelId)),
  };
}
