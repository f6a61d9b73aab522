import { UserMinus, type LucideIcon } from 'lucide-react';
import { translate } from '#src/i18n/translate.ts';

/** What a dialog says before something is done to a member. */
export interface ModerationConfirmation {
  readonly title: string;
  readonly icon: LucideIcon;
  readonly confirmLabel: string;
  /** Shown one below the other. */
  readonly consequences: readonly string[];
}

const TITLE = { id: 'memberTierConfirm.nip29.kick.title', defaultMessage: 'remove from channel?' };
const CONFIRM = { id: 'memberTierConfirm.nip29.kick.confirmLabel', defaultMessage: 'Remove' };
const CONSEQUENCES = [
  {
    id: 'memberTierConfirm.nip29.kick.theyLeaveTheMemberList',
    defaultMessage: 'They leave the member list and can no longer post here.',
  },
  {
    id: 'memberTierConfirm.nip29.kick.theyCanAskToJoin',
    defaultMessage: 'They can ask to join again unless the channel is closed.',
  },
];

/** Before a member is removed from a group on a relay. Each reading is in the language of that moment. */
export const NIP29_KICK_CONFIRMATION: ModerationConfirmation = {
  icon: UserMinus,
  get title() {
    return translate(TITLE);
  },
  get confirmLabel() {
    return translate(CONFIRM);
  },
  get consequences() {
    return CONSEQUENCES.map((message) => translate(message));
  },
};
