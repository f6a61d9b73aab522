// Private messages of an account that exist only on this device.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { discardLegacyMessage, legacyOutbox, legacyOutboxReady } from '../legacy/legacy-outbox.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { dmOutboxOf, dmOutboxReady, latestDmOutboxEntry, removeDmOutboxEntry } from './dm-outbox.ts';

export async function countUnsentDms(viewer: Pubkey): Promise<number> {
  const { entries, legacyEntries } = await unsentEntriesOf(viewer);
  return entries.filter(({ rumors }) => rumors.some(({ kind }) => isMessageKind(kind))).length + legacyEntries.length;
}

/** Also discards reactions and the like, which belong to them. Resolves when they are deleted from the device. */
export async function discardUnsentDms(viewer: Pubkey): Promise<void> {
  const { entries, legacyEntries } = await unsentEntriesOf(viewer);
  for (const { id } of entries) removeDmOutboxEntry(id);
  await Promise.all([
    ...entries.map(({ id }) => latestDmOutboxEntry(id)),
    ...legacyEntries.map(({ id }) => discardLegacyMessage(id)),
  ]);
}

async function unsentEntriesOf(viewer: Pubkey) {
  await Promise.all([dmOutboxReady(), legacyOutboxReady()]);
  return {
    entries: dmOutboxOf(viewer).filter(({ state }) => state !== 'arrived'),
    legacyEntries: legacyOutbox().filter((entry) => entry.viewer === viewer && entry.state !== 'arrived'),
  };
}
