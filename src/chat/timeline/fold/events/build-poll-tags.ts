import type { PollOption, PollType } from '../types.ts';

const DAY = 86_400;

/** The tags of a new poll, which `parsePollTags` reads. */
export function buildPollTags(
  question: string,
  options: readonly PollOption[],
  pollType: PollType,
  durationDays: number,
  nowSecs: number,
): string[][] {
  const tags = options.map(({ id, label }) => ['option', id, label.trim()]);
  tags.push(['polltype', pollType]);
  if (durationDays > 0) tags.push(['endsAt', String(nowSecs + durationDays * DAY)]);
  tags.push(['alt', `Poll: ${question}`]);
  return tags;
}
