// An emoji pack while it is being edited.
import { EMOJI_PACK_KIND } from '#src/accounts/lists/emoji/emoji-pack.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { slugWithSuffix } from '../../links/slug.ts';

export interface PackRow {
  readonly id: string;
  /** As typed. `effectiveShortcode` returns the one that counts. */
  readonly shortcode: string;
  /** Empty while the image is being uploaded. */
  readonly url: string;
}

export interface PackDraft {
  readonly name: string;
  readonly description: string;
  /** A URL, or empty. */
  readonly icon: string;
  readonly rows: readonly PackRow[];
}

const MAX_SHORTCODE_CHARS = 32;
/** Tags that the editor rewrites. All others are kept. */
const OWNED_TAGS = new Set(['d', 'name', 'title', 'about', 'image', 'picture', 'emoji']);

export const sanitizeShortcode = (typed: string): string =>
  typed
    .toLowerCase()
    .replaceAll(/[^a-z0-9_]+/g, '_')
    .slice(0, MAX_SHORTCODE_CHARS);

export const effectiveShortcode = ({ shortcode }: Pick<PackRow, 'shortcode'>): string =>
  shortcode.replaceAll(/^_+|_+$/g, '');

/** "Party Parrot.GIF" becomes "party_parrot". */
export const shortcodeFromFileName = (name: string): string =>
  effectiveShortcode({ shortcode: sanitizeShortcode(name.replace(/\.[a-z0-9]+$/i, '')) });

/** Ids of the rows that can't be published yet, because their shortcode is missing or used twice. */
export function findShortcodeFaults(rows: readonly PackRow[]): {
  readonly missing: ReadonlySet<string>;
  readonly doubled: ReadonlySet<string>;
} {
  const ready = rows.filter(({ url }) => url);
  const idsOf = (some: readonly PackRow[]) => new Set(some.map(({ id }) => id));
  const isDoubled = (row: PackRow) => {
    const code = effectiveShortcode(row);
    return code !== '' && ready.some((other) => other !== row && effectiveShortcode(other) === code);
  };
  return { missing: idsOf(ready.filter((row) => !effectiveShortcode(row))), doubled: idsOf(ready.filter(isDoubled)) };
}

/** `to`: the row's new index. */
export function moveRow(rows: readonly PackRow[], id: string, to: number): readonly PackRow[] {
  const from = rows.findIndex((row) => row.id === id);
  const row = rows[from];
  if (!row || from === to || to < 0 || to >= rows.length) return rows;
  return rows.toSpliced(from, 1).toSpliced(to, 0, row);
}

export function draftOfPack(event: Rumor | undefined, newId: () => string): PackDraft {
  const tags = event?.tags ?? [];
  const valueOf = (...names: readonly string[]) =>
    names.map((wanted) => tags.find(([name]) => name === wanted)?.[1]).find(Boolean) ?? '';
  return {
    name: valueOf('title', 'name'),
    description: valueOf('about'),
    icon: valueOf('image', 'picture'),
    rows: tags.flatMap(([name, shortcode, url]) =>
      name === 'emoji' && shortcode && url ? [{ id: newId(), shortcode, url }] : [],
    ),
  };
}

/** `latest` is the edition that this one replaces, `shown` the one that the draft started with. */
export function buildEmojiPack(
  { name, description, icon, rows }: PackDraft,
  identifier: string,
  latest: Pick<Rumor, 'tags' | 'content'> | undefined,
  shown: Pick<Rumor, 'tags'> | undefined = latest,
) {
  const [title, about] = [name.trim(), description.trim()];
  const emojis = rows.flatMap((row) => (row.url ? [['emoji', effectiveShortcode(row), row.url]] : []));
  // Emoji that another device has added meanwhile.
  const unseen = (latest?.tags ?? []).filter(
    ([tag, shortcode, url]) =>
      tag === 'emoji' &&
      !shown?.tags.some(([, , known]) => known === url) &&
      !emojis.some(([, taken]) => taken === shortcode),
  );
  const tags = [
    ['d', identifier],
    ['title', title],
    ['name', title],
    ...(about ? [['about', about]] : []),
    ...(icon
      ? [
          ['image', icon],
          ['picture', icon],
        ]
      : []),
    ...(latest?.tags ?? []).filter(([tag = '']) => !OWNED_TAGS.has(tag)),
    ...emojis,
    ...unseen,
  ];
  return { kind: EMOJI_PACK_KIND, content: latest?.content ?? '', tags };
}

/** Stays the same when the pack is renamed. */
export const newPackIdentifier = (name: string): string => slugWithSuffix(name, 'pack', 4);
