import type { CommunityPage } from '#src/community/view/community-page.ts';

/** Members who may no longer invite can still revoke their own links. */
export const mayOpenInvites = ({ can, control, me }: Pick<CommunityPage, 'can' | 'control' | 'me'>): boolean =>
  can.createInvite || (me !== undefined && (control?.registriesByCreator.get(me)?.length ?? 0) > 0);
