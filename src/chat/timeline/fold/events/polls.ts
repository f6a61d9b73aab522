// Polls (NIP-88): the tags of a question, and who chose what.
import { nowSeconds } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Tags } from '../tags.ts';
import type { PollOption, PollTally, PollType, PollVote } from '../types.ts';
import { newestByPerson } from './newest-by-person.ts';

const HOUR = 3_600;
const DAY = 24 * HOUR;

const ENDS_IN = messageDescriptorMap({
  minutes: { id: 'polls.endsInMinutes', defaultMessage: 'in {count}m' },
  hours: { id: 'polls.endsInHours', defaultMessage: 'in {count}h' },
  days: { id: 'polls.endsInDays', defaultMessage: 'in {count}d' },
});

export interface PollTerms {
  readonly options: readonly PollOption[];
  readonly pollType: PollType;
  /** Unix seconds; absent when the poll never ends. */
  readonly endsAt?: number;
}

export function buildPollTags(
  question: string,
  options: readonly PollOption[],
  pollType: PollType,
  durationDays: number,
): string[][] {
  const tags = options.map(({ id, label }) => ['option', id, label.trim()]);
  tags.push(['polltype', pollType]);
  if (durationDays > 0) tags.push(['endsAt', String(nowSeconds() + durationDays * DAY)]);
  tags.push(['alt', `Poll: ${question}`]);
  return tags;
}

export function parsePollTags({ tags }: { readonly tags: Tags }): PollTerms {
  const options: PollOption[] = [];
  let pollType: PollType = 'singlechoice';
  let endsAt: number | undefined;
  for (const [name, value = '', label = ''] of tags) {
    if (name === 'option' && value && label) options.push({ id: value, label });
    if (name === 'polltype' && value === 'multiplechoice') pollType = value;
    if (name === 'endsAt') {
      const seconds = Number.parseInt(value, 10);
      if (Number.isFinite(seconds)) endsAt = seconds;
    }
  }
  return { options, pollType, endsAt };
}

/** Everyone's newest vote counts, for each option that it names. */
export function tallyPollVotes(
  votes: readonly PollVote[],
  options: readonly PollOption[],
  endsAt?: number,
  me?: string,
): PollTally {
  const inTime = endsAt === undefined ? votes : votes.filter(({ ms }) => ms / 1000 <= endsAt);
  const voters = newestByPerson(inTime);
  const counts = new Map(options.map(({ id }) => [id, 0]));
  for (const { optionIds } of voters.values()) {
    for (const id of new Set(optionIds)) {
      const count = counts.get(id);
      if (count !== undefined) counts.set(id, count + 1);
    }
  }
  const mine = me === undefined ? undefined : voters.get(me);
  return { counts, totalVoters: voters.size, ...(mine && { myVote: new Set(mine.optionIds) }) };
}

export const isPollEnded = (endsAt: number | undefined, nowSecs = nowSeconds()): boolean =>
  endsAt !== undefined && endsAt < nowSecs;

export function formatPollEndsIn(endsAt: number, nowSecs = nowSeconds()): string {
  const left = endsAt - nowSecs;
  if (left < HOUR) return translate(ENDS_IN.minutes, { count: Math.max(1, Math.floor(left / 60)) });
  if (left < DAY) return translate(ENDS_IN.hours, { count: Math.floor(left / HOUR) });
  return translate(ENDS_IN.days, { count: Math.floor(left / DAY) });
}
