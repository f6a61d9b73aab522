// The parts of a long announcement come one by one, over minutes where relays take few at a time. The live subscription brings
// them, so nobody reads them again each time that one has come.
import { steadyMs } from '#src/core/clock.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { RekeyRotation } from '#src/community/protocol/blobs/rekey-rotation.ts';

interface Looks {
  readonly partCount: number;
  /** Since when it is that many. */
  readonly sinceMs: number;
  /** How often relays were asked for more since then. */
  readonly asked: number;
}

const QUIET_MS = 30_000;

/** By the community whose next root is waited for. */
const looks = new Map<string, Looks>();

/** The live subscription has brought a part. */
export const noteComingParts = (place: string): void => {
  if (!looks.has(place)) looks.set(place, { partCount: 0, sinceMs: steadyMs(), asked: 0 });
};

/**
 * `further`: whatever is new there. `whole`: everything once more, since a part may have slipped through. `later`: more is
 * on its way. `rotations` is what the device has of announcements that count.
 */
export function planLook(place: string, rotations: readonly RekeyRotation[]): 'further' | 'whole' | 'later' {
  registerExitReset('looks for new keys', () => looks.clear());
  const partCount = rotations.reduce((count, { chunks }) => count + chunks.size, 0);
  const last = looks.get(place);
  const isComing = rotations.some(({ complete }) => !complete);
  if (!last || !isComing || last.partCount !== partCount) {
    looks.set(place, { partCount, sinceMs: steadyMs(), asked: 0 });
    return last && isComing ? 'later' : 'further';
  }
  const { asked, sinceMs } = last;
  if (steadyMs() - sinceMs < QUIET_MS * 2 ** asked) return 'later';
  looks.set(place, { ...last, asked: asked + 1 });
  return asked === 0 ? 'further' : 'whole';
}
