import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import { applicationIdOf, decidedIdOf } from './apply-records.ts';
import { APPLY_ANSWER_MAX } from './parse-apply-form.ts';
import type {
  ApplicantState,
  Application,
  ApplicationPayload,
  ApplyAnswer,
  Decision,
  DecisionPayload,
  OpenedRecord,
} from './types.ts';

const MAX_NAME = 80;
const MAX_COMMENT = 1_000;

/** The latest version of each application, oldest first. Includes withdrawn ones. */
export function latestApplications(
  records: readonly OpenedRecord[],
  isWanted: (sender: Pubkey) => boolean = () => true,
): Application[] {
  const latest = new Map<string, Application>();
  for (const { content, createdAt, d, reader, sender } of records) {
    const id = applicationIdOf(d);
    const payload = id !== undefined && isWanted(sender) && parseApplication(content);
    if (!payload) continue;
    const known = latest.get(`${sender}:${id}`);
    if (known && known.createdAt >= createdAt) continue;
    latest.set(`${sender}:${id}`, { id, applicant: sender, content: payload, createdAt, ...(reader && { reader }) });
  }
  return [...latest.values()].sort((a, b) => a.createdAt - b.createdAt);
}

/**
 * The state of a person's application. Only decisions signed with the form's current key count. Former members of staff
 * may still have an older key. It can't approve anyone, and can only decline applications that were sent to it.
 */
export function applicantState(
  records: readonly OpenedRecord[],
  me: Pubkey,
  form: Pubkey,
  formerForms: readonly Pubkey[] = [],
): ApplicantState {
  const applications = latestApplications(records, (sender) => sender === me);
  const earlier = [...firstDecisions(records, formerForms).values()].filter(
    ({ applicationId, content }) => content.verdict === 'reject' && applications.some(({ id }) => id === applicationId),
  );
  const decisions = new Map<string, Decision>([
    ...earlier.map((refusal) => [refusal.applicationId, { ...refusal, content: { verdict: 'reject' } }] as const),
    ...firstDecisions(records, [form]),
  ]);
  const refusals = [...decisions.values()].filter(({ content }) => content.verdict === 'reject');
  const dates = refusals.map(({ content }) => (content.retryAfter === undefined ? 0 : content.retryAfter));
  const application = applications.at(-1);
  if (!application || application.content.withdrawn) {
    if (dates.length === 0) return { kind: 'none' };
    return { kind: 'none', blockedUntil: dates.includes(null) ? null : Math.max(...(dates as number[])) };
  }
  const decision = decisions.get(application.id);
  // An approval from before the keys changed came with an invite to the old ones. Staff will send another.
  if (!decision) return { kind: 'pending', application };
  return { kind: decision.content.verdict === 'approve' ? 'approved' : 'rejected', application, decision };
}

/** `blockedUntil` in unix seconds; `null` means forever. */
export const mayApplyAgain = (blockedUntil: number | null | undefined, nowSecs: number): boolean =>
  blockedUntil !== null && (blockedUntil ?? 0) <= nowSecs;

/** An answer as plain text. */
export const answerText = (answer: ApplyAnswer | undefined): string =>
  typeof answer === 'string' ? answer : (answer?.text ?? answer?.option ?? '');

/**
 * The first rejection counts, but a later approval overrides it, because an invite is waiting. Of several approvals the
 * last counts, since it comes with the newest keys.
 */
function outranks(decision: Pick<Decision, 'content' | 'createdAt'>, known: Decision): boolean {
  const isApproval = decision.content.verdict === 'approve';
  if (isApproval !== (known.content.verdict === 'approve')) return isApproval;
  return isApproval ? decision.createdAt > known.createdAt : decision.createdAt < known.createdAt;
}

function firstDecisions(records: readonly OpenedRecord[], forms: readonly Pubkey[]): ReadonlyMap<string, Decision> {
  const first = new Map<string, Decision>();
  for (const { content, createdAt, d, sender } of records) {
    const applicationId = decidedIdOf(d);
    const payload = applicationId !== undefined && forms.includes(sender) && parseDecision(content);
    const known = applicationId !== undefined && first.get(applicationId);
    if (!payload || (known && !outranks({ content: payload, createdAt }, known))) continue;
    first.set(applicationId, { applicationId, content: payload, createdAt });
  }
  return first;
}

/** Anyone can send arbitrary data to the staff. */
function parseApplication(text: string): ApplicationPayload | undefined {
  const { answers, descriptor, lang, profile, withdrawn } = parseJsonObject(text) ?? {};
  if (!isRecord(answers) || typeof descriptor !== 'string') return undefined;
  const name = isRecord(profile) && typeof profile['name'] === 'string' && profile['name'].slice(0, MAX_NAME);
  return {
    answers: Object.fromEntries(Object.entries(answers).flatMap(([id, answer]) => withAnswer(id, answer))),
    lang: typeof lang === 'string' ? lang.slice(0, 8) : '',
    descriptor,
    ...(name && { profile: { name } }),
    ...(withdrawn === true && { withdrawn }),
  };
}

function withAnswer(id: string, answer: unknown): [string, ApplyAnswer][] {
  if (typeof answer === 'string') return [[id, answer.slice(0, APPLY_ANSWER_MAX)]];
  if (!isRecord(answer) || typeof answer['option'] !== 'string') return [];
  const { option, text } = answer;
  return [
    [id, { option: option as string, ...(typeof text === 'string' && { text: text.slice(0, APPLY_ANSWER_MAX) }) }],
  ];
}

function parseDecision(content: string): DecisionPayload | undefined {
  const { inviter, verdict, ...rest } = parseJsonObject(content) ?? {};
  if (verdict !== 'approve' && verdict !== 'reject') return undefined;
  return { verdict, ...readRemarks(rest), ...(typeof inviter === 'string' && { inviter }) };
}

/** The fields that reviews and decisions have in common. */
export function readRemarks({ comment, reason, retryAfter }: Readonly<Record<string, unknown>>) {
  return {
    ...(typeof reason === 'string' && reason && { reason }),
    ...(typeof comment === 'string' && comment && { comment: comment.slice(0, MAX_COMMENT) }),
    ...((retryAfter === null || Number.isFinite(retryAfter)) && { retryAfter: retryAfter as number | null }),
  };
}
