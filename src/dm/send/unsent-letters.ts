// Private messages of an account that exist only on this device.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { discardLegacyLetter, legacyLetters, legacyOutboxReady } from '../legacy/legacy-outbox.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { dmOutboxOf, dmOutboxReady, latestDmOutboxEntry, removeDmOutboxEntry } from './dm-outbox.ts';

export async function countUnsentLetters(viewer: Pubkey): Promise<number> {
  const { letters, oldLetters } = await unsentLetters(viewer);
  return letters.filter(({ rumors }) => rumors.some(({ kind }) => isMessageKind(kind))).length + oldLetters.length;
}

/** Also discards reactions and the like, which belong to them. Resolves when they are deleted from the device. */
export async function discardUnsentLetters(viewer: Pubkey): Promise<void> {
  const { letters, oldLetters } = await unsentLetters(viewer);
  for (const { id } of letters) removeDmOutboxEntry(id);
  await Promise.all([
    ...letters.map(({ id }) => latestDmOutboxEntry(id)),
    ...oldLetters.map(({ id }) => discardLegacyLetter(id)),
  ]);
}

async function unsentLetters(viewer: Pubkey) {
  await Promise.all([dmOutboxReady(), legacyOutboxReady()]);
  return {
    letters: dmOutboxOf(viewer).filter(({ state }) => state !== 'arrived'),
    oldLetters: legacyLetters().filter((letter) => letter.viewer === viewer && letter.state !== 'arrived'),
  };
}
