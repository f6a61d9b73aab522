import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { isHex64, parsePubkey } from '#src/core/contracts/ids.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseApplyTexts, RULES_TEXT_MAX } from '#src/i18n/language-texts.ts';
import type { ApplyForm, ApplyOption, ApplyQuestion } from './types.ts';

export const APPLY_ANSWER_MAX = 1_000;
export const MAX_OPTIONS = 12;
/** More would keep an applicant's device busy for minutes. */
const MAX_POW = 22;

const QUESTION_ID = /^[a-z0-9_-]{1,32}$/;

export const defaultApplyForm = (community: string, relays: readonly string[]): ApplyForm => ({
  community,
  status: 'open',
  questions: [],
  pow: 16,
  retryAfterDays: 7,
  dailyLimit: 100,
  relays,
});

/** Returns `undefined` if it isn't a form. Invalid parts are left out or replaced by the defaults. */
export function parseApplyForm(value: unknown): ApplyForm | undefined {
  if (!isRecord(value) || !isHex64(value['community'])) return undefined;
  const { community, dailyLimit, pow, questions, relays, retryAfterDays, status } = value;
  if (status !== 'open' && status !== 'paused' && status !== 'closed') return undefined;
  const urls = Array.isArray(relays) ? relays.filter((url) => typeof url === 'string') : [];
  const usual = defaultApplyForm(community as string, normalizeRelayList(urls));
  const message = parseApplyTexts(value['message']);
  const rules = parseApplyTexts(value['rules'], RULES_TEXT_MAX);
  const movedTo = typeof value['movedTo'] === 'string' ? parsePubkey(value['movedTo']) : undefined;
  return {
    ...usual,
    status,
    questions: Array.isArray(questions) ? questions.flatMap((question) => parseApplyQuestion(question) ?? []) : [],
    pow: isCount(pow) ? Math.min(pow, MAX_POW) : usual.pow,
    retryAfterDays: retryAfterDays === null || isCount(retryAfterDays) ? retryAfterDays : usual.retryAfterDays,
    dailyLimit: isCount(dailyLimit) && dailyLimit > 0 ? dailyLimit : usual.dailyLimit,
    ...(message && { message }),
    ...(rules && { rules }),
    ...(movedTo && { movedTo }),
  };
}

export function parseApplyQuestion(value: unknown): ApplyQuestion | undefined {
  if (!isRecord(value)) return undefined;
  const { id, maxLength, minLength, options, required, type } = value;
  const text = parseApplyTexts(value['text']);
  if (typeof id !== 'string' || !QUESTION_ID.test(id) || !text) return undefined;
  if (type !== 'short' && type !== 'long' && type !== 'choice') return undefined;
  const choices = type === 'choice' && Array.isArray(options) ? options.slice(0, MAX_OPTIONS).flatMap(parseOption) : [];
  if (type === 'choice' && choices.length === 0) return undefined;
  return {
    id,
    type,
    required: required !== false,
    text,
    ...(isCount(minLength) && { minLength: Math.min(minLength, APPLY_ANSWER_MAX) }),
    ...(isCount(maxLength) && { maxLength: Math.min(maxLength, APPLY_ANSWER_MAX) }),
    ...(type === 'choice' && { options: choices }),
  };
}

function parseOption(value: unknown): ApplyOption[] {
  if (!isRecord(value)) return [];
  const { freeText, id } = value;
  const text = parseApplyTexts(value['text']);
  if (typeof id !== 'string' || !QUESTION_ID.test(id) || !text) return [];
  return [{ id, text, ...(freeText === true && { freeText }) }];
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
