// How much a room may disturb: every message, mentions only, or nothing. A room without a level of its own has that of
// the room around it, and then what the account has chosen for push.
import type { AppConfig, NotifLevel } from '#src/core/config/app-config.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import { groupReadKey, tavrineChannelReadKey } from '#src/core/names/room-keys.ts';

type LevelSettings = Pick<AppConfig, 'notifLevels' | 'mutedChannels' | 'mutedCommunities'>;

const COMMUNITY_START = tavrineChannelReadKey('');

/** The key of a community, or of a server by its address in any form. */
export const communityLevelKey = (key: string): string =>
  key.startsWith(COMMUNITY_START) ? key : (normalizeRelayUrl(key) ?? key);

/** The key of a group on a relay. */
export const groupLevelKey = (relay: string, group: string): string => groupReadKey(communityLevelKey(relay), group);

/** By room key. Older settings knew only muted rooms; a level that was chosen since wins over those. */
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

/** Without a level the room goes by the others again. The lists of muted rooms keep in step, for older builds. */
export function withNotifLevel(config: AppConfig, key: string, level: NotifLevel | undefined): AppConfig {
  const { [key]: _, ...levels } = config.notifLevels;
  const notifLevels = level === undefined ? levels : { ...levels, [key]: level };
  if (key.startsWith('dm:')) return { ...config, notifLevels };
  const name = key.includes('::') ? 'mutedChannels' : 'mutedCommunities';
  // An older build may have written a server's address in another form.
  const others = config[name].filter((muted) => communityLevelKey(muted) !== communityLevelKey(key));
  return { ...config, notifLevels, [name]: (level === 'nothing' ? [...others, key] : others).toSorted() };
}
