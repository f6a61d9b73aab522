import { bytesToHex } from '@noble/hashes/utils.js';
import { type ChannelId, parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { formatList, translate } from '#src/i18n/translate.ts';
import { isRootVoucher } from '#src/community/protocol/fold/root-voucher.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { parseGrant } from '#src/community/protocol/roster/grant-content.ts';
import { PERMISSION_CATALOG } from '#src/community/protocol/roster/permission-catalog.ts';
import { holdsAll } from '#src/community/protocol/roster/permissions.ts';
import { parseChannelSync, parseOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { parseEveryone, parseRoleV1, parseRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type { Community, ControlEdition, ControlState } from '#src/community/protocol/types.ts';
import { channelDisplayName } from '#src/community/sync/channels/build-channel-list.ts';
import { toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import type { EditionValidity } from './classify-edition-validity.ts';

const ACTIONS = messageDescriptorMap({
  createdCommunity: { id: 'auditLogView.action.createdCommunity', defaultMessage: 'created the community' },
  updatedCommunity: { id: 'auditLogView.action.updatedCommunity', defaultMessage: 'updated community settings' },
  createdRole: { id: 'auditLogView.action.createdRole', defaultMessage: 'created a role' },
  updatedRole: { id: 'auditLogView.action.updatedRole', defaultMessage: 'updated a role' },
  createdChannel: { id: 'auditLogView.action.createdChannel', defaultMessage: 'created a channel' },
  updatedChannel: { id: 'auditLogView.action.updatedChannel', defaultMessage: 'updated a channel' },
  deletedChannel: { id: 'auditLogView.action.deletedChannel', defaultMessage: 'deleted a channel' },
  revokedRoles: { id: 'auditLogView.action.revokedRoles', defaultMessage: 'revoked all roles from' },
  assignedRoles: { id: 'auditLogView.action.assignedRoles', defaultMessage: 'assigned roles to' },
  changedBans: { id: 'auditLogView.action.changedBans', defaultMessage: 'changed who is banned. Now banned:' },
  clearedBanList: { id: 'auditLogView.action.clearedBanList', defaultMessage: 'cleared the ban list' },
  updatedInviteLinks: { id: 'auditLogView.action.updatedInviteLinks', defaultMessage: 'updated their invite links' },
  publishedEdition: {
    id: 'auditLogView.action.publishedEdition',
    defaultMessage: "changed something that this version doesn't know",
  },
});
/** Actions that only exist with ranked roles. */
const RANKED_ACTIONS = messageDescriptorMap({
  deletedRole: { id: 'auditLogView.action.deletedRole', defaultMessage: 'deleted a role' },
  setEveryone: { id: 'auditLogView.action.setEveryone', defaultMessage: 'changed what every member may do' },
  setPermissions: { id: 'auditLogView.action.setPermissions', defaultMessage: 'changed permissions' },
  createdCategory: { id: 'auditLogView.action.createdCategory', defaultMessage: 'created a category' },
  updatedCategory: { id: 'auditLogView.action.updatedCategory', defaultMessage: 'updated a category' },
  deletedCategory: { id: 'auditLogView.action.deletedCategory', defaultMessage: 'deleted a category' },
  changedPins: { id: 'auditLogView.action.changedPins', defaultMessage: 'changed the pinned messages' },
});
const DETAILS = messageDescriptorMap({
  name: { id: 'auditLogView.detail.name', defaultMessage: 'Name: {name}' },
  description: { id: 'auditLogView.detail.description', defaultMessage: 'Description: {description}' },
  role: { id: 'auditLogView.detail.role', defaultMessage: 'Role "{name}" at position {position}' },
  permissions: { id: 'auditLogView.detail.permissions', defaultMessage: 'Permissions: {permissions}' },
  noPermissions: { id: 'auditLogView.noPermissions', defaultMessage: 'no permissions' },
  privateChannel: { id: 'auditLogView.detail.privateChannel', defaultMessage: '#{name} · private' },
  publicChannel: { id: 'auditLogView.detail.publicChannel', defaultMessage: '#{name} · public' },
  roles: { id: 'auditLogView.detail.roles', defaultMessage: 'Roles: {roles}' },
  andMore: { id: 'auditLogView.detail.andMore', defaultMessage: '…and {count} more' },
  liveLinks: {
    id: 'auditLogView.detail.liveLinks',
    defaultMessage: '{count, plural, one {# live link} other {# live links}}',
  },
});

/** Rejected entries are listed too, and can contain arbitrarily long texts. */
const MAX_SHOWN_TEXT = 120;
const MAX_SHOWN_BANS = 10;

interface Deed {
  readonly action: string;
  /** The affected members. */
  readonly targets?: readonly Pubkey[];
  readonly details?: readonly string[];
}

export interface AuditRow extends Required<Deed> {
  readonly key: string;
  readonly author: Pubkey;
  readonly createdAt: number;
  readonly validity: EditionValidity;
  readonly rumor: Rumor;
}

/** The source for names of channels and roles. */
export interface AuditPlace {
  readonly community: Community | undefined;
  readonly state: ControlState | undefined;
}

/** Editions that devices write automatically because of roles and permissions, without any user action. */
const BY_DEVICES: ReadonlySet<string> = new Set([EDITION.writerLog, EDITION.tenure]);

export const isDeed = (edition: ControlEdition): boolean => !BY_DEVICES.has(edition.vsk) && !isRootVoucher(edition);

/** Describes an edition in words. If its content is invalid, only the details are missing. */
export function auditRowOf(
  edition: ControlEdition,
  place: AuditPlace,
  validity: ReadonlyMap<string, EditionValidity>,
): AuditRow {
  const { author, createdAt, opened, rumorId } = edition;
  const key = bytesToHex(rumorId);
  return {
    targets: [],
    details: [],
    ...describeEdition(edition, place),
    key,
    author,
    createdAt,
    validity: validity.get(key) ?? 'unknown',
    rumor: toUnsignedEvent(opened),
  };
}

function describeEdition(edition: ControlEdition, place: AuditPlace): Deed {
  const isFirst = edition.version === 1n;
  const { content, vsk } = edition;
  switch (vsk) {
    case '0':
      return {
        action: translate(isFirst ? ACTIONS.createdCommunity : ACTIONS.updatedCommunity),
        details: communityDetails(content),
      };
    case '1':
      return {
        action: translate(isFirst ? ACTIONS.createdRole : ACTIONS.updatedRole),
        details: roleDetails(content),
      };
    case '2':
      return describeChannel(edition, place);
    case '3':
      return describeGrant(content, place);
    case '4':
      return describeBans(content);
    case '8':
      return { action: translate(ACTIONS.updatedInviteLinks), details: linkDetails(content) };
    case EDITION.pins:
      return { action: translate(RANKED_ACTIONS.changedPins) };
    case EDITION.role:
      return describeRankedRole(edition);
    case EDITION.overwrite:
      return {
        action: translate(RANKED_ACTIONS.setPermissions),
        details: placeNames(parseOverwrite(content)?.scope, place),
      };
    // Also written whenever a channel is moved into or out of a category.
    case EDITION.channelSync:
      return {
        action: translate(RANKED_ACTIONS.setPermissions),
        details: placeNames(parseChannelSync(content)?.channel, place),
      };
    case EDITION.category:
      return describeCategory(edition);
    default:
      return { action: translate(ACTIONS.publishedEdition, { type: vsk }) };
  }
}

function communityDetails(content: string): readonly string[] {
  const { description, name } = parseJsonObject(content) ?? {};
  const about = shownText(description);
  return [...nameDetails(name), ...(about ? [translate(DETAILS.description, { description: about })] : [])];
}

function nameDetails(value: unknown): readonly string[] {
  const name = shownText(value);
  return name ? [translate(DETAILS.name, { name })] : [];
}

function shownText(value: unknown): string {
  if (typeof value !== 'string') return '';
  return value.length > MAX_SHOWN_TEXT ? `${value.slice(0, MAX_SHOWN_TEXT)}…` : value;
}

function roleDetails(content: string): readonly string[] {
  const role = parseRoleV1(content);
  if (!role) return [];
  return [translate(DETAILS.role, { name: role.name, position: role.position }), permissionsDetail(role.permissions)];
}

function permissionsDetail(permissions: bigint): string {
  const labels = PERMISSION_CATALOG.filter(({ bit }) => holdsAll(permissions, bit)).map(({ label }) =>
    translate(label),
  );
  return translate(DETAILS.permissions, { permissions: formatList(labels) || translate(DETAILS.noPermissions) });
}

function describeRankedRole({ content, version }: ControlEdition): Deed {
  const everyone = parseEveryone(content);
  if (everyone) {
    return { action: translate(RANKED_ACTIONS.setEveryone), details: [permissionsDetail(everyone.permissions)] };
  }
  const parsed = parseRoleV2(content);
  if (parsed?.kind === 'deleted') return { action: translate(RANKED_ACTIONS.deletedRole) };
  const role = parsed?.role;
  return {
    action: translate(version === 1n ? ACTIONS.createdRole : ACTIONS.updatedRole),
    details: role ? [translate(DETAILS.name, { name: role.name }), permissionsDetail(role.permissions)] : [],
  };
}

function describeCategory({ content, version }: ControlEdition): Deed {
  const { deleted, name } = parseJsonObject(content) ?? {};
  const action = deleted === true ? 'deletedCategory' : version === 1n ? 'createdCategory' : 'updatedCategory';
  return {
    action: translate(RANKED_ACTIONS[action]),
    details: nameDetails(name),
  };
}

/** The name of a channel or category, if known. */
function placeNames(id: string | undefined, place: AuditPlace): readonly string[] {
  const channel = id && knownChannelName(id, place);
  const category = id && place.state?.categories?.get(id)?.name;
  return channel ? [`#${channel}`] : category ? [category] : [];
}

/** The names of private channels are encrypted with their key. */
function knownChannelName(id: string, { community, state }: AuditPlace): string | undefined {
  const name = channelDisplayName(community, state, id as ChannelId);
  return id.startsWith(name) ? undefined : name;
}

function describeChannel({ content, entityId, version }: ControlEdition, place: AuditPlace): Deed {
  const fields = parseJsonObject(content) ?? {};
  const id = bytesToHex(entityId);
  const name = shownText(fields['name']) || knownChannelName(id, place);
  const isDeleted = fields['deleted'] === true;
  const action = isDeleted ? 'deletedChannel' : version === 1n ? 'createdChannel' : 'updatedChannel';
  const detail = fields['private'] === true ? DETAILS.privateChannel : DETAILS.publicChannel;
  return {
    action: translate(ACTIONS[action]),
    details: name ? [isDeleted ? `#${name}` : translate(detail, { name })] : [],
  };
}

function describeGrant(content: string, { state }: AuditPlace): Deed {
  const grant = parseGrant(content);
  const targets = grant ? [grant.member] : [];
  if (grant?.roleIds.length === 0) return { action: translate(ACTIONS.revokedRoles), targets };
  const nameOf = (roleId: string) =>
    state?.roster.roles.find((role) => role.roleId === roleId)?.name ?? `${roleId.slice(0, 8)}…`;
  return {
    action: translate(ACTIONS.assignedRoles),
    targets,
    details: grant ? [translate(DETAILS.roles, { roles: formatList(grant.roleIds.map(nameOf)) })] : [],
  };
}

function describeBans(content: string): Deed {
  const banned = (parseList(content) ?? []).flatMap((entry) =>
    typeof entry === 'string' ? (parsePubkey(entry.toLowerCase()) ?? []) : [],
  );
  if (banned.length === 0) return { action: translate(ACTIONS.clearedBanList) };
  const more = banned.length - MAX_SHOWN_BANS;
  return {
    action: translate(ACTIONS.changedBans),
    targets: banned.slice(0, MAX_SHOWN_BANS),
    details: more > 0 ? [translate(DETAILS.andMore, { count: more })] : [],
  };
}

function linkDetails(content: string): readonly string[] {
  const links = parseList(content);
  return links ? [translate(DETAILS.liveLinks, { count: links.length })] : [];
}

function parseList(text: string): readonly unknown[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
