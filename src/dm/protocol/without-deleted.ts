import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import type { Dm17RumorRow } from '../types.ts';

/** The rows that aren't deleted by another row. Users can only delete their own messages. */
export function withoutDeleted(rows: readonly Dm17RumorRow[]): Dm17RumorRow[] {
  const deleted = new Set(
    rows
      .filter(({ kind }) => kind === DELETION_KIND)
      .flatMap(({ author, tags }) => tags.flatMap(([name, id]) => (name === 'e' ? [`${author}:${id}`] : []))),
  );
  return rows.filter(({ author, rumorId }) => !deleted.has(`${author}:${rumorId}`));
}
