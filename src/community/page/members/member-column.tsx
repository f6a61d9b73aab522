import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { StableList, StableResults } from '#src/core/stable-results.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { MemberList } from '#src/chat/timeline/panels/members/member-list.tsx';
import type { CustomRoleBadge } from '#src/chat/timeline/panels/members/member-row.tsx';
import type { RoleSection } from '#src/chat/timeline/panels/members/plan-member-sections.ts';
import { usePresence } from '#src/community/admin/presence/community-presence-beacon.tsx';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import { DEFAULT_STAFF_ROLE_NAMES, staffTierByGrant } from '#src/community/protocol/roster/staff-tiers.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { useChannelPanel } from '../channels/use-channel-panel.ts';
import { CommunityBoostersProvider } from './community-boosters-provider.tsx';

export interface MemberColumnProps {
  /** Set if the column covers the page. */
  readonly onClose?: () => void;
}

/** The members who can see the open channel, those who are online first. */
export function MemberColumn({ onClose }: MemberColumnProps) {
  const { channel, community, control, isDissolved, me, members, owner, view } = useCommunityPage();
  const presence = usePresence(community?.idHex, me);
  const navigate = useNavigate();
  const hasMessages = !useSetting('dmsDisabled');
  const openDialog = useOpenPageDialog();
  const { addableRoles, isEntitled } = useChannelPanel(view === 'channel' ? channel : undefined);
  // Most roles neither make their holder staff nor have their own section, so thousands of members needn't be sorted
  // again.
  const [memberLists] = useState(() => new StableList<Pubkey>());
  const [staffMaps] = useState(() => new StableResults((_, tiers: readonly Tier[]) => new Map(tiers)));
  const [sectionLists] = useState(() => new StableResults((_, sections: readonly RoleSection[]) => sections));
  const shown = memberLists.get(members.filter(isEntitled));
  const tiers: Tier[] = staffTiers(control).filter(([member]) => member !== owner && isEntitled(member));
  const staff = staffMaps.get('', owner ? [...tiers, [owner, 'owner']] : tiers);
  const message = (pubkey: Pubkey) => {
    const npub = safeNpubEncode(pubkey);
    if (npub) void navigate(`/dm/${npub}`);
  };
  return (
    <CommunityBoostersProvider>
      <MemberList
        admins={staff}
        members={shown}
        currentUserPubkey={me}
        presence={presence.states}
        isPresenceWhole={presence.isWhole}
        roleSections={control && sectionLists.get('', roleSections(control, shown))}
        badgeOf={(pubkey) => control && ownBadge(control, pubkey)}
        onMessage={hasMessages ? message : undefined}
        onAddMembers={
          channel && addableRoles.length > 0 && !isDissolved
            ? () => openDialog({ kind: 'addChannelMembers', channel })
            : undefined
        }
        onClose={onClose}
      />
    </CommunityBoostersProvider>
  );
}

type Tier = readonly [member: Pubkey, tier: string];

function staffTiers(control: ControlState | undefined): readonly Tier[] {
  return (control?.roster.grants ?? []).flatMap(({ member }) => {
    const tier = control && staffTierByGrant(control.roster, member);
    return tier ? [[member, tier] as const] : [];
  });
}

/** One section per role that staff have chosen to display separately. Members are listed under their highest role. */
function roleSections({ roster }: ControlState, members: readonly Pubkey[]): RoleSection[] {
  const listed = new Set<Pubkey>();
  return roster.roles
    .filter(({ display }) => display)
    .toSorted(compareRoles)
    .map(({ color, name, roleId }) => {
      const holders = new Set(
        roster.grants.filter(({ roleIds }) => roleIds.includes(roleId)).map(({ member }) => member),
      );
      const sectionMembers = members.filter((member) => holders.has(member) && !listed.has(member));
      for (const member of sectionMembers) listed.add(member);
      return { id: roleId, name, color, members: sectionMembers };
    })
    .filter((section) => section.members.length > 0);
}

const STAFF_NAMES = new Set<string>(Object.values(DEFAULT_STAFF_ROLE_NAMES));

/** The member's highest community-wide role that isn't a staff role. */
function ownBadge({ roster }: ControlState, pubkey: Pubkey): CustomRoleBadge | undefined {
  const role = memberRoles(roster, pubkey)
    .filter(({ name, scope }) => scope.kind === 'server' && !STAFF_NAMES.has(name))
    .toSorted(compareRoles)[0];
  return role && { id: role.roleId, name: role.name, color: role.color };
}
