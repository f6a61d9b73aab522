import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookEntry, GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';

/** When each member joined, in milliseconds. */
export interface JoinTimes {
  readonly get: (member: Pubkey) => number | undefined;
  readonly values: () => Iterable<number>;
}

/** 0 for members who were carried over from an earlier root. Looked up on demand, because there can be thousands. */
export const joinTimesOf = rememberPerRow((history: GuestbookHistory): JoinTimes => {
  const timeOf = ([first]: readonly GuestbookEntry[]) => (!first || first.fromSnapshot ? 0 : first.ms);
  return {
    get: (member) => {
      const entries = history.get(member);
      return entries && timeOf(entries);
    },
    *values() {
      for (const entries of history.values()) yield timeOf(entries);
    },
  };
});
