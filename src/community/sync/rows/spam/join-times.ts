import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';

/** When each member joined, in milliseconds; 0 for those carried over from an earlier root. */
export const joinTimesOf = rememberPerRow(
  (history: GuestbookHistory): ReadonlyMap<Pubkey, number> =>
    new Map(Array.from(history, ([member, [first]]) => [member, !first || first.fromSnapshot ? 0 : first.ms])),
);
