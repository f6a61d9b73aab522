import type { Pubkey } from '#src/core/contracts/ids.ts';
import { legacyLetters, legacyOutboxReady } from '../legacy/legacy-outbox.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { dmOutboxOf, dmOutboxReady } from './dm-outbox.ts';

/** How many private messages of an account only this device has. */
export async function countUnsentLetters(viewer: Pubkey): Promise<number> {
  await Promise.all([dmOutboxReady(), legacyOutboxReady()]);
  const letters = dmOutboxOf(viewer).filter(({ rumors }) => rumors.some(({ kind }) => isMessageKind(kind)));
  const oldLetters = legacyLetters().filter((letter) => letter.viewer === viewer);
  return [...letters, ...oldLetters].filter(({ state }) => state !== 'arrived').length;
}
