// The members' rights regarding messages, based on the community's control entries.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChatRowRules } from '#src/community/sync/rows/types.ts';
import { citesCurrentGrant } from '#src/community/protocol/authority.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { canManageMessagesOf, channelWriters } from '#src/community/protocol/rules/channel-members.ts';
import { type NamedRole } from '#src/chat/timeline/fold/role-mention-tags.ts';
import { mentionableRolesOf, mentionsMyRole, rolesMentionableBy } from '#src/community/protocol/rules/role-mentions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';

export interface CommunityMessageRules extends Required<ChatRowRules> {
  /** Whether the community's entries are loaded. Until then, no one has any rights. */
  readonly ready: boolean;
  readonly canMentionEveryone: (member: Pubkey) => boolean;
  /** The roles that the member may mention. */
  readonly mentionRolesFor: (member: Pubkey) => readonly NamedRole[];
  /** Whether the message mentions a role of the viewer. */
  readonly pingsByRole: (author: Pubkey, content: string, tags: readonly (readonly string[])[]) => boolean;
}

const STAFF_PERMISSIONS = [
  PERMISSIONS.MANAGE_ROLES,
  PERMISSIONS.MANAGE_CHANNELS,
  PERMISSIONS.MANAGE_METADATA,
  PERMISSIONS.BAN,
  PERMISSIONS.CREATE_INVITE,
  PERMISSIONS.PIN_MESSAGES,
];

const NO_RULES: CommunityMessageRules = {
  ready: false,
  banned: new Set(),
  canDelete: () => false,
  canSetTimer: () => false,
  isStaff: () => false,
  canMentionEveryone: () => false,
  mentionRolesFor: () => [],
  pingsByRole: () => false,
  holdsPost: () => false,
};

/** There is no moderation after `dissolvedAtMs`. */
export function communityMessageRules(
  community: Community | undefined,
  state: ControlState | undefined,
  viewer: Pubkey | undefined,
  dissolvedAtMs = Infinity,
): CommunityMessageRules {
  if (!community || !state) return NO_RULES;
  const { banned, ownerHex, roster } = state;
  const holds = (member: Pubkey, bits: bigint) => hasCommunityPermission(roster, member, ownerHex, bits);
  const canMentionEveryone = (member: Pubkey) => holds(member, PERMISSIONS.MENTION_EVERYONE);
  const viewerRoles = viewer ? mentionableRolesOf(roster, viewer) : [];
  const writers = new Map<ChannelId, ReadonlySet<Pubkey> | undefined>();
  const writersOf = (channelId: ChannelId) => {
    if (!writers.has(channelId)) {
      const allowed = channelWriters(state, channelId);
      writers.set(channelId, allowed && new Set(allowed));
    }
    return writers.get(channelId);
  };
  return {
    ready: true,
    banned,
    canDelete: (deleter, author, { citation, ms }, channelId) =>
      ms <= dissolvedAtMs &&
      canManageMessagesOf(state, deleter, author, channelId) &&
      citesCurrentGrant(state, community.id, deleter, citation),
    canSetTimer: (member) => holds(member, PERMISSIONS.MANAGE_METADATA),
    isStaff: (member) => STAFF_PERMISSIONS.some((bits) => holds(member, bits)),
    canMentionEveryone,
    mentionRolesFor: (member) => rolesMentionableBy(roster, member, ownerHex),
    pingsByRole: (author, content, tags) => mentionsMyRole(content, tags, viewerRoles, canMentionEveryone(author)),
    holdsPost: (author, channelId) => writersOf(channelId)?.has(author) === false,
  };
}
