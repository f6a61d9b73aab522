import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { deleteOutboxRecord, enqueueOutbox } from '#src/core/publish/outbox.ts';
import { publishToAllRelays } from '#src/core/publish/publish-to-all-relays.ts';
import { translate } from '#src/i18n/translate.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import {
  APPLY_TEXTS,
  buildApplyRumor,
  decisionRecordId,
  giftWrapApplyPayload,
  REVIEW_ID,
} from '#src/community/admin/apply/apply-records.ts';
import { applyFormKeysOf, applyRelays } from '#src/community/admin/apply/move-apply-form.ts';
import type {
  Application,
  ApplicationQueueEntry,
  ApplyFormKey,
  ApplyReason,
  DecisionPayload,
  PublishedApplyForm,
} from '#src/community/admin/apply/types.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import type { InviteAccess } from '#src/community/admin/invites/invite-access.ts';
import { sendDirectInvite } from '#src/community/admin/invites/send-direct-invite.ts';
import { queueOfStaff, readApplicationRecords } from './read-application-queue.ts';

const DAY_SECS = 86_400;
/** How long a decision waits for slow relays. */
const READ_TIMEOUT_MS = 1_500;
export const MAX_COMMENT = 500;
/** An encrypted event has room for some 300. */
const TARGETS_IN_REVIEW = 100;

/** What reviewing needs: the staff member's access, and the form that was answered. */
export interface ReviewAccess extends InviteAccess {
  readonly formKey: ApplyFormKey;
  readonly form: PublishedApplyForm;
}

type Target = Pick<Application, 'applicant' | 'id'>;
/** The application as displayed to the user. */
type Judged = Pick<ApplicationQueueEntry, 'applicant' | 'decision' | 'id' | 'reader'>;

/** Tells other staff that this user is reviewing the application. */
export const claimApplication = (access: ReviewAccess, target: Target): Promise<void> =>
  sendReview(access, { type: 'claim', targets: [targetOf(target)] });

/** Sends the invite first, because an approval is useless without it. */
export async function approveApplication(access: ReviewAccess, target: Judged): Promise<void> {
  if (await isAnsweredMeanwhile(access, target)) return;
  await sendDirectInvite(access, { recipientPubkey: target.applicant, label: 'application' });
  const verdict = 'approve';
  await settle(access, target, { verdict, inviter: access.user.pubkey }, { verdict });
}

export interface Refusal {
  readonly entry: Judged;
  readonly reason: ApplyReason;
  readonly comment: string;
}

export async function rejectApplication(access: ReviewAccess, { comment, entry, reason }: Refusal): Promise<void> {
  if (await isAnsweredMeanwhile(access, entry)) return;
  const { retryAfterDays: days } = access.form.descriptor;
  const retryAfter = days === null ? null : nowSeconds() + days * DAY_SECS;
  const text = comment.trim().slice(0, MAX_COMMENT);
  const refusal = { verdict: 'reject', reason, retryAfter, ...(text && { comment: text }) } as const;
  await settle(access, entry, refusal, refusal);
}

/** The applicants aren't notified. */
export async function markApplicationsAsSpam(access: ReviewAccess, targets: readonly Target[]): Promise<void> {
  for (const some of chunksOf(targets, TARGETS_IN_REVIEW)) {
    await sendReview(access, { type: 'decision', verdict: 'spam', targets: some.map(targetOf) });
  }
}

/**
 * Whether another staff member has decided in the meantime. Then no second answer is sent: the queue will show the
 * first decision, and the user can still override it.
 */
async function isAnsweredMeanwhile(access: ReviewAccess, { applicant, decision, id }: Judged): Promise<boolean> {
  if (decision) return false;
  const { community, form, pool, user } = access;
  try {
    const records = await readApplicationRecords(
      pool,
      community,
      form.descriptor,
      AbortSignal.timeout(READ_TIMEOUT_MS),
    );
    const queue = queueOfStaff(records, await newestControlState(community));
    const newest = queue.find((entry) => entry.applicant === applicant && entry.id === id)?.decision;
    return newest !== undefined && newest.by !== user.pubkey;
  } catch {
    return false; // Doesn't keep the applicant waiting for slow relays.
  }
}

const targetOf = ({ applicant, id }: Target) => ({ applicant, id });

const sendReview = async (access: ReviewAccess, review: object): Promise<void> =>
  send(access, await wrapReview(access, review));

const wrapReview = ({ form, formKey, user }: ReviewAccess, review: object): Promise<NostrEvent> =>
  wrap(user, REVIEW_ID, review, formKey.pk, form.descriptor.pow);

/**
 * Encrypts the decision, signed with the form's key, because applicants ignore other senders. Until the owner has
 * published the form's new address, that is the key to which the application was sent, or one between that and the
 * current one.
 */
function wrapAnswers(
  { community, formKey }: ReviewAccess,
  { applicant, id, reader }: Judged,
  decision: DecisionPayload,
): Promise<readonly NostrEvent[]> {
  const keys = applyFormKeysOf(community);
  const answered = keys.findIndex(({ pk }) => pk === reader);
  return Promise.all(
    (answered > 0 ? keys.slice(0, answered + 1) : [formKey]).map(({ pk: pubkey, sk }) =>
      wrap({ pubkey, signer: new SecretKeySigner(sk) }, decisionRecordId(id), decision, applicant),
    ),
  );
}

/**
 * Stores the decision and the answers before sending any of them: once staff see the application as decided, no one else
 * would answer if the page was closed. The outbox can send them at any moment, so everything has to be signed by then.
 */
async function settle(access: ReviewAccess, target: Judged, answer: DecisionPayload, review: object): Promise<void> {
  const decision = await wrapReview(access, { type: 'decision', targets: [targetOf(target)], ...review });
  const answers = await wrapAnswers(access, target, answer);
  const relays = applyRelays(access.community, access.form.descriptor);
  const forget = ({ id }: NostrEvent) => deleteOutboxRecord(id).catch(() => {});
  for (const event of [...answers, decision]) await enqueueOutbox(event, undefined, relays).catch(() => {});
  try {
    await send(access, decision);
  } catch (error) {
    for (const event of [...answers, decision]) await forget(event);
    throw error;
  }
  await forget(decision);
  for (const event of answers) {
    await send(access, event);
    await forget(event);
  }
}

const wrap = (
  { pubkey, signer }: { readonly pubkey: Pubkey; readonly signer: Signer },
  d: string,
  payload: object,
  recipient: Pubkey,
  powBits?: number,
): Promise<NostrEvent> => giftWrapApplyPayload(buildApplyRumor(pubkey, d, payload), recipient, signer, powBits);

const send = ({ community, form, pool }: ReviewAccess, event: NostrEvent): Promise<void> =>
  publishToAllRelays(pool, applyRelays(community, form.descriptor), event, translate(APPLY_TEXTS.sendFailed));
