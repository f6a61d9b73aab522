import { EDITION } from '../kinds.ts';
import { PERMISSIONS } from '../roster/permissions.ts';

/**
 * The permission that a member needs to write editions of a kind. A Map, because kinds are untrusted strings and a
 * plain object has a "constructor".
 */
export const KIND_PERMISSIONS: ReadonlyMap<string, bigint> = new Map([
  [EDITION.metadata, PERMISSIONS.MANAGE_METADATA],
  [EDITION.legacyRole, PERMISSIONS.MANAGE_ROLES],
  [EDITION.channel, PERMISSIONS.MANAGE_CHANNELS],
  [EDITION.grant, PERMISSIONS.MANAGE_ROLES],
  [EDITION.banList, PERMISSIONS.BAN],
  [EDITION.inviteLinks, PERMISSIONS.CREATE_INVITE],
  [EDITION.pins, PERMISSIONS.PIN_MESSAGES],
  [EDITION.signal, PERMISSIONS.MANAGE_CHANNELS],
  [EDITION.role, PERMISSIONS.MANAGE_ROLES],
  [EDITION.overwrite, PERMISSIONS.MANAGE_ROLES],
  [EDITION.category, PERMISSIONS.MANAGE_CHANNELS],
  [EDITION.tenure, PERMISSIONS.MANAGE_ROLES],
  [EDITION.channelSync, PERMISSIONS.MANAGE_ROLES],
  [EDITION.writerLog, PERMISSIONS.MANAGE_CHANNELS],
]);
