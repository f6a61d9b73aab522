// Polls (NIP-88): their tags, and the tally of votes.
import type { Tags } from '#src/core/nostr/tags.ts';
import type { PollOption, PollTally, PollType, PollVote } from '../types.ts';
import { newestByPerson } from './newest-by-person.ts';

export interface PollTerms {
  readonly options: readonly PollOption[];
  readonly pollType: PollType;
  /** Unix seconds; absent when the poll never ends. */
  readonly endsAt?: number;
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

/** Counts each person's newest vote: once for each option that it names, or only for the first in a single-choice poll. */
export function tallyPollVotes(
  votes: readonly PollVote[],
  { endsAt, options, pollType }: PollTerms,
  me?: string,
): PollTally {
  const inTime = endsAt === undefined ? votes : votes.filter(({ ms }) => ms / 1000 <= endsAt);
  const voters = newestByPerson(inTime);
  const counts = new Map(options.map(({ id }) => [id, 0]));
  const choiceOf = ({ optionIds }: PollVote): ReadonlySet<string> => {
    const known = optionIds.filter((id) => counts.has(id));
    return new Set(pollType === 'singlechoice' ? known.slice(0, 1) : known);
  };
  for (const vote of voters.values()) {
    for (const id of choiceOf(vote)) counts.set(id, (counts.get(id) ?? 0) + 1);
  }
  const mine = me === undefined ? undefined : voters.get(me);
  return { counts, totalVoters: voters.size, ...(mine && { myVote: choiceOf(mine) }) };
}
