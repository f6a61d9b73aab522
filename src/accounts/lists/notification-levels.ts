// How much a room may notify: about every message, only about mentions, or not at all. A room without its own level
// uses that of its community or server, and otherwise the account's push settings.
import type { AppConfig, NotifLevel } from '#src/core/config/app-config.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import { groupReadKey, tavrineChannelReadKey } from '#src/core/names/room-keys.ts';

type LevelSettings = Pick<AppConfig, 'notifLevels' | 'mutedChannels' | 'mutedCommunities'>;

const COMMUNITY_START = tavrineChannelReadKey('');

/** The key of a community, or of a server given by any spelling of its address. */
export const communityLevelKey = (key: string): string =>
  key.startsWith(COMMUNITY_START) ? key : (normalizeRelayUrl(key) ?? key);

export const groupLevelKey = (relay: string, group: string): string => groupReadKey(communityLevelKey(relay), group);

/** By room key. Older settings only had muted rooms; a level chosen later has priority. */
export const effectiveNotifLevels = ({
  mutedChannels,
  mutedCommunities,
  notifLevels,
}: LevelSettings): ReadonlyMap<string, NotifLevel> =>
  new Map<string, NotifLevel>([
    ...mutedCommunities.map((key) => [communityLevelKey(key), 'nothing'] as const),
    ...mutedChannels.map((key) => [key, 'nothing'] as const),
    ...Object.entries(notifLevels),
  ]);

/** Without a level, the room inherits it again. The lists of muted rooms are updated for older builds. */
export function withNotifLevel(config: AppConfig, key: string, level: NotifLevel | undefined): AppConfig {
  const { [key]: _, ...levels } = config.notifLevels;
  const notifLevels = level === undefined ? levels : { ...levels, [key]: level };
  if (key.startsWith('dm:')) return { ...config, notifLevels };
  const name = key.includes('::') ? 'mutedChannels' : 'mutedCommunities';
  // An older build may have stored another spelling of a server's address.
  const others = config[name].filter((muted) => communityLevelKey(muted) !== communityLevelKey(key));
  return { ...config, notifLevels, [name]: (level === 'nothing' ? [...others, key] : others).toSorted() };
}
