import { NOTIFICATION_CONFIG_KEYS, type NotifLevel } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { ChannelId, RelayUrl } from '#src/core/contracts/ids.ts';
import { dmReadKey, groupReadKey } from '#src/core/names/room-keys.ts';
import { communityLevelKey, effectiveNotifLevels, groupLevelKey, withNotifLevel } from './notification-levels.ts';

/** "answers": only replies and reactions to the user's own messages. It can't be chosen for a single room. */
export type RoomLevel = NotifLevel | 'answers';

/** The notification levels of the account's rooms, and a function to change them. */
export function useNotificationLevels() {
  const { updateConfig } = useAppContext();
  const config = useSettings(NOTIFICATION_CONFIG_KEYS);
  const levels = effectiveNotifLevels(config);
  const { allGroupMessages, directMessages, mentions, reactions, replies } = config.pushPrefs;
  const ofRooms: RoomLevel = allGroupMessages
    ? 'all'
    : mentions
      ? 'mentions'
      : replies || reactions
        ? 'answers'
        : 'nothing';
  return {
    /** The level chosen for exactly this room. */
    getLevel: (key: string): NotifLevel | undefined => levels.get(key),
    setLevel: (key: string, level: NotifLevel | undefined): void =>
      updateConfig((current) => withNotifLevel(current, key, level)),
    communityLevel: (key: string): RoomLevel => levels.get(communityLevelKey(key)) ?? ofRooms,
    channelLevel: (relay: RelayUrl, group: string): RoomLevel =>
      levels.get(groupLevelKey(relay, group)) ?? levels.get(communityLevelKey(relay)) ?? ofRooms,
    tavrineChannelLevel: (prefix: string, communityId: string, channelId: ChannelId): RoomLevel =>
      levels.get(groupReadKey(`${prefix}:${communityId}`, channelId)) ??
      levels.get(`${prefix}:${communityId}`) ??
      ofRooms,
    dmLevel: (conversation: string): NotifLevel =>
      levels.get(dmReadKey(conversation)) ?? (directMessages ? 'all' : 'nothing'),
  };
}
