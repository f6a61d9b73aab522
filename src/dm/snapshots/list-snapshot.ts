// The first rows of the conversation list as last rendered, shown at the start of the next visit.
import { nowSeconds } from '#src/core/clock.ts';
import { DM_LIST_SNAPSHOT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { flag, list, number, object, optional, type ShapeValue, text, valueOf } from '#src/core/shapes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

const MAX_ROWS = 100;

const ROW = object({
  /** The conversation's key. */
  peer: text,
  /** The id of the latest message, which the following fields describe too. */
  eventId: optional(text),
  /** Unix seconds. */
  createdAt: number,
  author: text,
  mine: flag,
  expiresAt: optional(number),
  preview: optional(text),
  emojiTags: optional(list(list(text))),
});

export type DmListSnapshotRow = ShapeValue<typeof ROW>;

/** By account. Await `ready` before the first read. */
export const dmListSnapshots = new KvPrefixMap<readonly DmListSnapshotRow[]>({ prefix: DM_LIST_SNAPSHOT_PREFIX });

/** Undefined when there are no rows. Texts of expired messages are left out. */
export function readDmListSnapshot(pubkey: string | undefined): DmListSnapshotRow[] | undefined {
  if (!pubkey) return undefined;
  const now = nowSeconds();
  const rows = readRows(pubkey).map((row) => ((row.expiresAt ?? Infinity) <= now ? withoutWords(row) : row));
  return rows.length > 0 ? rows : undefined;
}

export function writeDmListSnapshot(pubkey: string | undefined, rows: readonly DmListSnapshotRow[]): void {
  if (pubkey) dmListSnapshots.set(pubkey, rows.slice(0, MAX_ROWS));
}

/** Removes the texts of a blocked user from the lists of all accounts. */
export async function scrubDmListPreviews(author: string): Promise<void> {
  await dmListSnapshots.ready();
  for (const account of dmListSnapshots.ids()) {
    const rows = readRows(account);
    const isTheirs = (row: DmListSnapshotRow) => row.author === author && (row.preview ?? row.emojiTags) !== undefined;
    if (rows.some(isTheirs))
      writeDmListSnapshot(
        account,
        rows.map((row) => (isTheirs(row) ? withoutWords(row) : row)),
      );
  }
}

/** The tags that a preview needs for its custom emoji. */
export function dmListSnapshotEmojiTags(tags: readonly string[][]): string[][] | undefined {
  const emoji = tags.filter(([name, shortcode, url]) => name === 'emoji' && shortcode && url);
  return emoji.length > 0 ? emoji : undefined;
}

function readRows(account: string): DmListSnapshotRow[] {
  const stored: unknown = dmListSnapshots.get(account);
  return Array.isArray(stored) ? stored.flatMap((row) => valueOf(ROW, row) ?? []) : [];
}

const withoutWords = ({ emojiTags: _emoji, preview: _preview, ...row }: DmListSnapshotRow): DmListSnapshotRow => row;
