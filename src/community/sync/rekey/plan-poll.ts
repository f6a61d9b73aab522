// The parts of a long announcement arrive over minutes if relays accept few at a time. The live subscription delivers
// them, so they needn't all be read again with each one.
import { steadyMs } from '#src/core/clock.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { RekeyRotation } from '#src/community/protocol/blobs/rekey-rotation.ts';

interface PollState {
  readonly partCount: number;
  /** When the count last changed. */
  readonly sinceMs: number;
  /** How often relays have been queried since then. */
  readonly asked: number;
}

const QUIET_MS = 30_000;

/** By the community whose next root is awaited. */
const polls = new Map<string, PollState>();

/** Call this when the live subscription has delivered a part. */
export const noteComingParts = (place: string): void => {
  if (!polls.has(place)) polls.set(place, { partCount: 0, sinceMs: steadyMs(), asked: 0 });
};

/**
 * `further`: read what is new. `whole`: read everything again, because a part may have been missed. `later`: more parts
 * are arriving. `rotations`: the stored announcements that count.
 */
export function planPoll(place: string, rotations: readonly RekeyRotation[]): 'further' | 'whole' | 'later' {
  registerExitReset('looks for new keys', () => polls.clear());
  const partCount = rotations.reduce((count, { chunks }) => count + chunks.size, 0);
  const last = polls.get(place);
  const isComing = rotations.some(({ complete }) => !complete);
  if (!last || !isComing || last.partCount !== partCount) {
    polls.set(place, { partCount, sinceMs: steadyMs(), asked: 0 });
    return last && isComing ? 'later' : 'further';
  }
  const { asked, sinceMs } = last;
  if (steadyMs() - sinceMs < QUIET_MS * 2 ** asked) return 'later';
  polls.set(place, { ...last, asked: asked + 1 });
  return asked === 0 ? 'further' : 'whole';
}
