import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { sendDirectInvite } from '#src/community/admin/invites/send-direct-invite.ts';
import { useChannelRekey } from '#src/community/admin/keys/use-channel-rekey.ts';
import { listPrivateChannels } from '#src/community/admin/roles/access/plan-removal-rekey.ts';
import { useRoles } from '#src/community/admin/roles/use-roles.ts';
import { useCommunityAccess } from '#src/community/admin/use-community-change.ts';
import { canViewChannel } from '#src/community/protocol/rules/channel-access.ts';
import { channelsGatedByRole } from '#src/community/protocol/rules/channels-gated-by-role.ts';
import type { Grant, Hex64 } from '#src/community/protocol/types.ts';
import { channelDisplayName } from '#src/community/sync/channels/build-channel-list.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { ROLE_TOGGLE_TEXTS as TEXTS } from './role-toggle-texts.ts';
import { usePendingRoleEdits } from './use-pending-role-edits.ts';

const MAX_MEMBER_ROLES = 64;
const NO_GRANTS: readonly Grant[] = [];

export interface RoleToggles {
  /** Includes changes that are still being saved. */
  readonly rolesFor: (member: Pubkey) => readonly Hex64[];
  readonly isToggling: (member: Pubkey, roleId: Hex64) => boolean;
  /** Reports the result in a toast. */
  readonly toggle: (member: Pubkey, roleId: Hex64, isOn: boolean) => void;
}

/** Assigns and removes roles, and sends or replaces the keys of the private channels that they give access to. */
export function useRoleToggles(): RoleToggles {
  const { formatList, formatMessage } = useAppIntl();
  const { community, control, members } = useCommunityPage();
  const { setMemberRoles } = useRoles(community);
  const edits = usePendingRoleEdits(control?.roster.grants ?? NO_GRANTS, setMemberRoles);
  const { canRekeyChannel, rekeyChannel } = useChannelRekey(community);
  const openAccess = useCommunityAccess(community);

  const warn = (title: keyof typeof TEXTS, description: string) =>
    toast({ title: formatMessage(TEXTS[title]), description, variant: 'destructive' });
  const nameOf = (channelId: ChannelId) => channelDisplayName(community, control, channelId);
  const namesOf = (ids: readonly ChannelId[]) => formatList(ids.map((id) => `#${nameOf(id)}`));

  const sendKeys = async (member: Pubkey, roleId: Hex64, held: readonly ChannelId[]) => {
    try {
      await sendDirectInvite(await openAccess(), {
        recipientPubkey: member,
        onlyChannelIdHexes: new Set(held),
        entitlementOverlay: { withRoleIds: [roleId] },
      });
      toast({
        title: formatMessage(TEXTS.sent),
        description: formatMessage(TEXTS.sentDescription, { count: held.length }),
      });
    } catch (error) {
      const reason = reasonOr(error, '');
      warn(
        'sendFailed',
        reason ? formatMessage(TEXTS.sendFailedDetail, { error: reason }) : formatMessage(TEXTS.sendFailedDescription),
      );
    }
  };
  const cutOff = async (member: Pubkey, held: readonly ChannelId[]) => {
    if (!canRekeyChannel) return void warn('notRotated', formatMessage(TEXTS.notRotatedDescription));
    for (const channelIdHex of held) {
      const keepRecipients = members.filter(
        (each) => each !== member && control && canViewChannel(control.roster, control.ownerHex, each, channelIdHex),
      );
      try {
        await rekeyChannel({ channelIdHex, keepRecipients, removedTargets: [member] });
      } catch (error) {
        const [channel, reason] = [nameOf(channelIdHex), reasonOr(error, '')];
        warn(
          'rotationFailed',
          reason
            ? formatMessage(TEXTS.rotationFailedDetail, { channel, error: reason })
            : formatMessage(TEXTS.rotationFailedDescription, { channel }),
        );
      }
    }
  };

  const toggle = async (member: Pubkey, roleId: Hex64, isOn: boolean) => {
    const roles = edits.rolesFor(member);
    if (isOn && !roles.includes(roleId) && roles.length >= MAX_MEMBER_ROLES) {
      return void warn('limitReached', formatMessage(TEXTS.limitDescription, { max: MAX_MEMBER_ROLES }));
    }
    try {
      if (!(await edits.toggle(member, roleId, isOn))) return;
    } catch (error) {
      return void warn('changeFailed', reasonOr(error, ''));
    }
    toast({ title: formatMessage(isOn ? TEXTS.granted : TEXTS.removed) });
    if (!community || !control) return;
    const channels = listPrivateChannels(community, control);
    const { held, unheld } = channelsGatedByRole(control.roster, control.ownerHex, member, roleId, channels);
    if (isOn && held.length > 0) await sendKeys(member, roleId, held);
    if (unheld.length > 0) {
      const names = { channels: namesOf(unheld), count: unheld.length };
      if (isOn) {
        toast({
          title: formatMessage(TEXTS.someUnsent),
          description: formatMessage(TEXTS.someUnsentDescription, names),
        });
      } else warn('notRevoked', formatMessage(TEXTS.notRevokedDescription, names));
    }
    if (!isOn && held.length > 0) await cutOff(member, held);
  };

  return {
    rolesFor: edits.rolesFor,
    isToggling: edits.isPending,
    toggle: (member, roleId, isOn) => void toggle(member, roleId, isOn),
  };
}
