// Flags a role whose holders may move messages between topics. There is no permission bit for this.
import type { Role } from '../types.ts';
import { holdsAll, STAFF_PERMISSIONS } from './permissions.ts';

export const MOVE_MESSAGES_ROLE_FLAG = 'app.ostrel.moveMessages';

/** Roles without the flag may move messages if they have all staff permissions. */
export function moveMessagesAllowed({ extra, permissions }: Pick<Role, 'extra' | 'permissions'>): boolean {
  const flag = extra?.[MOVE_MESSAGES_ROLE_FLAG];
  return typeof flag === 'boolean' ? flag : holdsAll(permissions, STAFF_PERMISSIONS);
}
