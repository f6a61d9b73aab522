import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useIsSettled } from '#src/core/use-is-settled.ts';
import { APPLY_QUERIES_KEY } from '#src/community/admin/apply/use-application.ts';
import { useGuestbookWalked } from '#src/community/admin/guestbook/use-guestbook-walked.ts';
import { useCommunityAccess } from '#src/community/admin/use-community-change.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { renewApprovals } from './renew-approvals.ts';
import { useApplyFormKey, useOwnApplyForm } from './use-own-apply-form.ts';

/** Approvals from before the keys changed. */
const renewalsKey = (form = '') => [...APPLY_QUERIES_KEY, 'renewals', form] as const;

const POLL_MS = 600_000;
/** Applicants are waiting, and many staff members leave within a minute. */
const FIRST_MS = 15_000;

interface ApplyUpkeepProps {
  readonly community: Community;
}

/**
 * Runs tasks for applications regardless of the open pane: moves the form to its current address, and renews approvals
 * with outdated invites.
 */
export const ApplyUpkeep = (props: ApplyUpkeepProps) => useIsSettled(FIRST_MS) && <Upkeep {...props} />;

function Upkeep({ community }: ApplyUpkeepProps): null {
  const me = useCurrentUser().user?.pubkey;
  const formKey = useApplyFormKey(community);
  const { data: form } = useOwnApplyForm(community, formKey, POLL_MS);
  const { data: state } = useControlState(community);
  const isWalked = useGuestbookWalked(community);
  const openAccess = useCommunityAccess(community);
  const mayInvite =
    me !== undefined &&
    state !== undefined &&
    !state.banned.has(me) &&
    hasCommunityPermission(state.roster, me, state.ownerHex, PERMISSIONS.CREATE_INVITE);
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: renewalsKey(formKey?.pk),
    queryFn: async ({ signal }) => renewApprovals({ ...(await openAccess()), form: form!, formKey: formKey! }, signal),
    enabled: Boolean(mayInvite && isWalked && form && formKey && form.pubkey === formKey.pk),
    staleTime: POLL_MS,
    refetchInterval: POLL_MS,
  });
  return null;
}
