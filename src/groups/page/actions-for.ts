import { Shield, ShieldMinus, ShieldPlus, UserMinus } from 'lucide-react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ModerationAction } from '#src/chat/timeline/panels/moderation/types.ts';
import { groupMemberConfirmation } from '../member-confirmations.ts';
import type { GroupLeaders } from './group-leaders.ts';

const LABELS = messageDescriptorMap({
  makeAdmin: { id: 'groupPage.member.makeAdmin', defaultMessage: 'Make admin' },
  demote: { id: 'groupPage.member.demote', defaultMessage: 'Demote to moderator' },
  makeModerator: { id: 'groupPage.member.makeModerator', defaultMessage: 'Make moderator' },
  removeRole: { id: 'groupPage.member.removeRole', defaultMessage: 'Remove role' },
  remove: { id: 'groupPage.member.remove', defaultMessage: 'Remove from channel' },
});

export interface MemberPowers {
  /** The signed-in account, if it is one of the group's leaders. */
  readonly admin: Pubkey | undefined;
  readonly leaders: GroupLeaders;
  /** Without roles, the user becomes a plain member. */
  readonly putUser: (pubkey: Pubkey, roles: readonly string[]) => void;
  readonly removeUser: (pubkey: Pubkey) => void;
}

/** The moderation actions that an admin of a group can apply to a member. */
export function actionsFor(member: string, { admin, leaders, ...act }: MemberPowers): readonly ModerationAction[] {
  const pubkey = member as Pubkey;
  const roles = leaders.get(pubkey);
  if (!admin || admin === pubkey || roles?.has('owner')) return [];
  const isAdmin = roles?.has('admin') === true;
  const isModerator = roles?.has('moderator') === true;
  const promotion: ModerationAction = {
    id: 'make-admin',
    label: translate(LABELS.makeAdmin),
    icon: ShieldPlus,
    confirm: groupMemberConfirmation('admin'),
    onSelect: () => act.putUser(pubkey, ['admin']),
  };
  const moderation: ModerationAction = {
    id: 'make-moderator',
    label: translate(isAdmin ? LABELS.demote : LABELS.makeModerator),
    icon: Shield,
    confirm: groupMemberConfirmation(isAdmin ? 'demote' : 'moderator'),
    onSelect: () => act.putUser(pubkey, ['moderator']),
  };
  const dismissal: ModerationAction = {
    id: 'remove-tier',
    label: translate(LABELS.removeRole),
    icon: ShieldMinus,
    confirm: groupMemberConfirmation('remove'),
    onSelect: () => act.putUser(pubkey, []),
  };
  return [
    ...(isAdmin ? [] : [promotion]),
    ...(isAdmin || !isModerator ? [moderation] : []),
    ...(isAdmin || isModerator ? [dismissal] : []),
    {
      id: 'remove',
      label: translate(LABELS.remove),
      icon: UserMinus,
      destructive: true,
      confirm: groupMemberConfirmation('kick'),
      onSelect: () => act.removeUser(pubkey),
    },
  ];
}
