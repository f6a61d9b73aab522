// Applicants who were approved but hadn't joined when the keys changed have an invite with old keys. Devices of staff
// send them a new one automatically.
import { nowMs, sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isApprovalOutdated } from '#src/community/admin/apply/application-queue.ts';
import type { ApplicationQueueEntry } from '#src/community/admin/apply/types.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { loadStoredGuestbook } from '#src/community/admin/guestbook/guestbook-rumors-query.ts';
import type { GivenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { deriveGuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { readFormerGuestbooks } from '#src/community/sync/control/planes/read-former-guestbooks.ts';
import { waitForTurn } from '#src/community/sync/duties/backstop-delay.ts';
import { approveApplication, type ReviewAccess } from './decide-applications.ts';
import { queueOfStaff, readApplicationRecords } from './read-application-queue.ts';

/** Each renewal publishes several events, and relays limit their rate. */
const PAUSE_MS = 12_000;

/** Resolves to the number of renewed approvals. */
export async function renewApprovals(access: ReviewAccess, signal: AbortSignal): Promise<number> {
  const tried = new Set<Pubkey>();
  const findOwed = async () => {
    const state = await newestControlState(access.community);
    const owed = await owedRenewals(access, state, signal);
    return { state, entry: owed.find(({ applicant }) => !tried.has(applicant)) };
  };
  let pause: Promise<void> | undefined;
  for (;;) {
    const { entry: isOwed, state } = await findOwed();
    if (!isOwed) break;
    await (pause ?? waitForTurn(state, access.user.pubkey, signal));
    // Another device may have renewed it in the meantime.
    const { entry } = await findOwed();
    if (!entry || signal.aborted) break;
    tried.add(entry.applicant);
    await approveApplication(access, entry);
    pause = sleep(PAUSE_MS, signal);
  }
  return tried.size;
}

async function owedRenewals(
  { community, form, formKey, pool }: ReviewAccess,
  state: ControlState,
  signal: AbortSignal,
): Promise<readonly ApplicationQueueEntry[]> {
  const queue = queueOfStaff(await readApplicationRecords(pool, community, form.descriptor, signal), state);
  const outdated = queue.filter((entry) => isApprovalOutdated(entry, formKey.pk) && !state.banned.has(entry.applicant));
  if (outdated.length === 0) return [];
  const isEnough = (given: GivenRoots) => outdated.every(({ applicant }) => given.has(applicant));
  if (!(await readFormerGuestbooks(pool, community, isEnough))) return [];
  const { history } = deriveGuestbookState(community, await loadStoredGuestbook(community), state, undefined, nowMs());
  // People who have joined need no invite, and those who left again don't want one.
  return outdated.filter(({ applicant }) => !history.has(applicant));
}
