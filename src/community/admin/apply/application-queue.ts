// Builds the queue of applications for staff from everything sent to the form's key.
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import { groupBy } from '#src/core/group-by.ts';
import { REVIEW_ID } from './apply-records.ts';
import { answerText, latestApplications, readRemarks } from './applications.ts';
import type { Application, ApplicationQueueEntry, OpenedRecord, Review } from './types.ts';

const MAX_TARGETS = 500;
const MIN_COMPARED_LENGTH = 12;

export type ApplicationTab = 'new' | 'claimed' | 'decided' | 'spam';

/** One entry per person, newest first. Only counts reviews by members for whom `isTrusted` is true. */
export function buildApplicationQueue(
  records: readonly OpenedRecord[],
  isTrusted: (reviewer: Pubkey) => boolean,
): ApplicationQueueEntry[] {
  const { claims, decisions } = readReviews(records.filter(({ d, sender }) => d === REVIEW_ID && isTrusted(sender)));
  const byApplicant = groupBy(latestApplications(records), ({ applicant }) => applicant);
  const entries = [...byApplicant.values()].flatMap((applications): ApplicationQueueEntry[] => {
    const entry = applications.at(-1)!;
    if (entry.content.withdrawn) return [];
    const [decision, ...revisions] = decisions.get(keyOf(entry)) ?? [];
    const claim = claims.get(keyOf(entry));
    const history = applications.slice(0, -1).map((earlier) => {
      const [first] = decisions.get(keyOf(earlier)) ?? [];
      return { ...earlier, ...(first && { decision: first }) };
    });
    const earlyRetry = history.some((earlier) => forbids(earlier.decision, entry.createdAt));
    return [{ ...entry, history, revisions, earlyRetry, ...(decision && { decision }), ...(claim && { claim }) }];
  });
  return entries.sort((a, b) => b.createdAt - a.createdAt);
}

/**
 * Whether the keys of the community have changed since this approval. Its invite leads to the old ones, and the
 * applicant's app ignores decisions signed with the old form key.
 */
export function isApprovalOutdated({ decision, revisions }: ApplicationQueueEntry, form: Pubkey): boolean {
  const latest = revisions.at(-1) ?? decision;
  return latest?.verdict === 'approve' && latest.reader !== form;
}

export function applicationTab({ claim, decision, earlyRetry }: ApplicationQueueEntry): ApplicationTab {
  if (decision ? decision.verdict === 'spam' : earlyRetry) return 'spam';
  if (decision) return 'decided';
  return claim ? 'claimed' : 'new';
}

/**
 * By applicant, everyone who gave the same first answer, including the applicant. They share one list: bots can send
 * thousands of equal answers.
 */
export function duplicateAnswerGroups(
  entries: readonly ApplicationQueueEntry[],
): ReadonlyMap<Pubkey, readonly Pubkey[]> {
  const duplicates = new Map<Pubkey, readonly Pubkey[]>();
  for (const [answer, group] of groupBy(entries, comparedAnswer)) {
    if (!answer || group.length < 2) continue;
    const people = group.map(({ applicant }) => applicant);
    for (const applicant of people) duplicates.set(applicant, people);
  }
  return duplicates;
}

function comparedAnswer({ content }: ApplicationQueueEntry): string {
  const texts = Object.values(content.answers).map((answer) => answerText(answer).trim());
  const first = texts.find((text) => text.length >= MIN_COMPARED_LENGTH) ?? '';
  return first
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

const forbids = (earlier: Review | undefined, at: number): boolean =>
  earlier?.verdict === 'spam' ||
  (earlier?.verdict === 'reject' && (earlier.retryAfter === null || (earlier.retryAfter ?? 0) > at));

const keyOf = ({ applicant, id }: Pick<Application, 'applicant' | 'id'>): string => `${applicant}:${id}`;

function readReviews(records: readonly OpenedRecord[]) {
  const claims = new Map<string, { readonly by: Pubkey; readonly at: number }>();
  const decisions = new Map<string, Review[]>();
  for (const { content, createdAt: at, reader, sender: by } of records.toSorted((a, b) => a.createdAt - b.createdAt)) {
    const { targets, type, verdict, ...rest } = parseJsonObject(content) ?? {};
    for (const key of Array.isArray(targets) ? targets.slice(0, MAX_TARGETS).flatMap(readTarget) : []) {
      if (type === 'claim') claims.set(key, { by, at });
      if (type !== 'decision' || (verdict !== 'approve' && verdict !== 'reject' && verdict !== 'spam')) continue;
      const earlier = decisions.get(key) ?? [];
      const review: Review = { by, at, verdict, reader, ...readRemarks(rest) };
      const last = earlier.at(-1);
      // Renewed for other keys, but still the same approval.
      const isRenewal = verdict === 'approve' && last?.verdict === 'approve';
      decisions.set(key, isRenewal ? [...earlier.slice(0, -1), { ...last, reader }] : [...earlier, review]);
    }
  }
  return { claims, decisions };
}

function readTarget(target: unknown): string[] {
  const { applicant, id } = isRecord(target) ? target : {};
  const pubkey = typeof applicant === 'string' ? parsePubkey(applicant) : undefined;
  return pubkey && typeof id === 'string' ? [keyOf({ applicant: pubkey, id })] : [];
}
