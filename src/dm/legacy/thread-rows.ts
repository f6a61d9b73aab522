import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { LegacyOutboxEntry } from './legacy-outbox.ts';
import type { Nip04Row } from './types.ts';

/** The rows of one conversation, oldest first. A message written on this page keeps its row while its id changes. */
export function nip04Rows(
  events: readonly Rumor[],
  outbox: readonly LegacyOutboxEntry[],
  textOf: (id: string) => string | undefined,
): Nip04Row[] {
  const written = outbox.map(({ createdAt, event, id, state, text, viewer }): Nip04Row => {
    const status = state === 'arrived' ? undefined : state === 'failed' ? 'failed' : 'pending';
    const row = { id: event?.id ?? id, renderKey: id, pubkey: viewer, created_at: createdAt, content: text };
    return status ? { ...row, status } : row;
  });
  const ids = new Set(written.map(({ id }) => id));
  const stored = events
    .filter(({ id }) => !ids.has(id))
    .map(({ created_at, id, pubkey }): Nip04Row => {
      const content = textOf(id);
      const row = { id, pubkey: pubkey as Pubkey, created_at, content: content ?? '' };
      return content === undefined ? { ...row, isEncrypted: true } : row;
    });
  return [...stored, ...written].toSorted((a, b) => a.created_at - b.created_at || (a.id < b.id ? -1 : 1));
}
