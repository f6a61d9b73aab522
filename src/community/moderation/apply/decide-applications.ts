import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { deleteOutboxRecord, enqueueOutbox } from '#src/core/publish/outbox.ts';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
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
/** Whoever answers doesn't wait longer for slow relays. */
const LOOK_MS = 1_500;
export const MAX_COMMENT = 500;

/** A member of staff, with the form that was answered. */
export interface ReviewAccess extends InviteAccess {
  readonly formKey: ApplyFormKey;
  readonly form: PublishedApplyForm;
}

type Target = Pick<Application, 'applicant' | 'id'>;
/** As the person has seen it. */
type Judged = Pick<ApplicationQueueEntry, 'applicant' | 'decision' | 'id' | 'reader'>;

/** Tells the others that somebody is at it. */
export const claimApplication = (access: ReviewAccess, target: Target): Promise<void> =>
  sendReview(access, { type: 'claim', targets: [targetOf(target)] });

/** The invite goes first: without it an approval would lead nowhere. */
export async function approveApplication(access: ReviewAccess, target: Judged): Promise<void> {
  if (await isAnsweredMeanwhile(access, target)) return;
  await sendDirectInvite(access, { recipientPubkey: target.applicant, label: 'application' });
  const answers = await wrapAnswers(access, target, { verdict: 'approve', inviter: access.user.pubkey });
  await sendReview(access, { type: 'decision', verdict: 'approve', targets: [targetOf(target)] });
  await sendAnswers(access, answers);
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
  const remark = text && { comment: text };
  const verdict = 'reject';
  const answers = await wrapAnswers(access, entry, { verdict, reason, retryAfter, ...remark });
  await sendReview(access, { type: 'decision', verdict, reason, retryAfter, targets: [targetOf(entry)], ...remark });
  await sendAnswers(access, answers);
}

/** The applicants are told nothing. */
export const markApplicationsAsSpam = (access: ReviewAccess, targets: readonly Target[]): Promise<void> =>
  sendReview(access, { type: 'decision', verdict: 'spam', targets: targets.map(targetOf) });

/**
 * Whether another of the staff has settled what looked open here. Then the applicant gets no second answer: the queue shows
 * the first one, and whoever sees it otherwise can still say so.
 */
async function isAnsweredMeanwhile(access: ReviewAccess, { applicant, decision, id }: Judged): Promise<boolean> {
  if (decision) return false;
  const { community, form, pool, user } = access;
  try {
    const records = await readApplicationRecords(pool, community, form.descriptor, AbortSignal.timeout(LOOK_MS));
    const queue = queueOfStaff(records, await newestControlState(community));
    const newest = queue.find((entry) => entry.applicant === applicant && entry.id === id)?.decision;
    return newest !== undefined && newest.by !== user.pubkey;
  } catch {
    return false; // The relays are slow, and the applicant is waiting.
  }
}

const targetOf = ({ applicant, id }: Target) => ({ applicant, id });

async function sendReview(access: ReviewAccess, review: object): Promise<void> {
  const { form, formKey, user } = access;
  await send(access, await wrap(user, REVIEW_ID, review, formKey.pk, form.descriptor.pow));
}

/**
 * Comes from the form: the applicant takes an answer from nobody else. Until the community's owner has said where the form is
 * now, that is the key which the person has written to, or one in between.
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

/** To the staff the application is settled by now, so nobody would answer it again. What fails here is sent later. */
async function sendAnswers(access: ReviewAccess, answers: readonly NostrEvent[]): Promise<void> {
  const relays = applyRelays(access.community, access.form.descriptor);
  for (const answer of answers) await enqueueOutbox(answer, undefined, relays).catch(() => {});
  for (const answer of answers) {
    await send(access, answer);
    await deleteOutboxRecord(answer.id).catch(() => {});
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
  publishToAnyRelay(pool, applyRelays(community, form.descriptor), event, translate(APPLY_TEXTS.sendFailed));
