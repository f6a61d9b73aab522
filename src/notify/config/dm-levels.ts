import type { AppConfig } from '#src/core/config/app-config.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { parseConversationKey } from '#src/dm/conversation-key.ts';
import type { DmLevels } from './types.ts';

const PREFIX = dmReadKey('');

/** The levels chosen for single conversations. Keys that can't belong to a conversation are left out. */
export function dmLevelsFromNotifLevels(notifLevels: AppConfig['notifLevels']): DmLevels {
  const levels = Object.entries(notifLevels).flatMap(([key, level]) => {
    const conversation = key.startsWith(PREFIX) ? parseConversationKey(key.slice(PREFIX.length)) : undefined;
    return conversation ? [[conversation, level] as const] : [];
  });
  return Object.fromEntries(levels.toSorted(([a], [b]) => a.localeCompare(b)));
}
