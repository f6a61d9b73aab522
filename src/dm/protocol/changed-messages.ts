// An edited private message is a new message that doesn't refer to the original. Only the deletion of the original
// links them: its date equals the `edited` tag of the new message.
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import type { Dm17RumorRow } from '../types.ts';

const NONE: ReadonlyMap<string, Dm17RumorRow> = new Map();

/** When the author edited the message, in unix seconds. */
export function editedAtOf({ tags }: Pick<Dm17RumorRow, 'tags'>): number | undefined {
  const secs = tags.find(([name]) => name === 'edited')?.[1];
  return secs === undefined ? undefined : Number(secs);
}

/** Maps the id of each edited message to its current version. */
export function changedMessages(rows: readonly Dm17RumorRow[]): ReadonlyMap<string, Dm17RumorRow> {
  const edits = new Map<string, Dm17RumorRow>();
  for (const row of rows) {
    const editedAt = editedAtOf(row);
    if (editedAt !== undefined) edits.set(changeKey(row, editedAt), row);
  }
  if (edits.size === 0) return NONE;
  const byId = new Map<string, Dm17RumorRow>(rows.map((row) => [row.rumorId, row]));
  const next = new Map<string, Dm17RumorRow>();
  for (const { author, createdAt, kind, tags } of rows) {
    if (kind !== DELETION_KIND) continue;
    for (const [name, id = ''] of tags) {
      const changed = name === 'e' ? byId.get(id) : undefined;
      const edit = changed?.author === author ? edits.get(changeKey(changed, createdAt)) : undefined;
      if (edit && edit !== changed) next.set(id, edit);
    }
  }
  return new Map(Array.from(next, ([id, edit]) => [id, lastOf(edit, next)]));
}

const changeKey = ({ author, createdAt }: Dm17RumorRow, editedAt: number): string =>
  `${author}:${createdAt}:${editedAt}`;

/** Messages can be edited repeatedly, and a malicious client can create a cycle. */
function lastOf(edit: Dm17RumorRow, next: ReadonlyMap<string, Dm17RumorRow>): Dm17RumorRow {
  const passed = new Set<Dm17RumorRow>();
  let last = edit;
  for (let later = next.get(edit.rumorId); later && !passed.has(later); later = next.get(later.rumorId)) {
    passed.add(later);
    last = later;
  }
  return last;
}
