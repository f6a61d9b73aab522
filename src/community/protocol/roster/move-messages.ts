// Whoever holds the role may move messages between topics. Permission bits have no place for it.
import type { Role } from '../types.ts';
import { holdsAll, STAFF_PERMISSIONS } from './permissions.ts';

export const MOVE_MESSAGES_ROLE_FLAG = 'app.ostrel.moveMessages';

/** A role that doesn't say may do so when it holds everything that staff hold. */
export function moveMessagesAllowed({ extra, permissions }: Pick<Role, 'extra' | 'permissions'>): boolean {
  const flag = extra?.[MOVE_MESSAGES_ROLE_FLAG];
  return typeof flag === 'boolean' ? flag : holdsAll(permissions, STAFF_PERMISSIONS);
}
