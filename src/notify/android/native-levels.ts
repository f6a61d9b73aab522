import type { AppConfig, NotifLevel } from '#src/core/config/app-config.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { effectiveNotifLevels } from '#src/accounts/lists/notification-levels.ts';
import type { NativeLevels } from './types.ts';

type LevelSettings = Pick<AppConfig, 'mutedChannels' | 'mutedCommunities' | 'notifLevels' | 'pushPrefs'>;

const PREFIX = tavrineChannelReadKey('');

/** The levels chosen for communities and their channels, including those that the service only learns about later. */
export function nativeLevels(settings: LevelSettings): NativeLevels {
  const { allGroupMessages, mentions, reactions, replies } = settings.pushPrefs;
  const communities: Record<string, NotifLevel> = {};
  const channels: Record<string, NotifLevel> = {};
  const chosen = [...effectiveNotifLevels(settings)].toSorted(([a], [b]) => (a < b ? -1 : 1));
  for (const [key, level] of chosen) {
    const [community, channel] = key.startsWith(PREFIX) ? key.slice(PREFIX.length).toLowerCase().split('::') : [];
    if (!community) continue;
    if (channel) channels[`${community}:${channel}`] = level;
    else communities[community] = level;
  }
  // The service has the same preferences and uses them to distinguish mentions from replies and reactions.
  const isAnyMeant = mentions || replies || reactions;
  return { default: allGroupMessages ? 'all' : isAnyMeant ? 'mentions' : 'nothing', communities, channels };
}
