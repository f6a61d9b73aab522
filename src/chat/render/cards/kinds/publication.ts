// Magazines and their issues.
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { tagNumber, tagValue } from '#src/core/nostr/tags.ts';

export const MAGAZINE_KIND = 34_609;
export const MAGAZINE_ISSUE_KIND = 39_731;

export interface Publication {
  readonly kind: number;
  readonly identifier: string;
  readonly title: string;
  readonly image: string | undefined;
  readonly summary: string | undefined;
  /** The issue's number or name. */
  readonly issue: string | undefined;
  /** The author has added a content warning. */
  readonly warned: boolean;
}

export const parsePublication = ({ kind, tags }: Rumor): Publication => ({
  kind,
  identifier: tagValue(tags, 'd') ?? '',
  title: tagValue(tags, 'title') || 'Untitled',
  image: sanitizeMediaUrl(tagValue(tags, 'image')),
  summary: tagValue(tags, 'summary') || undefined,
  issue: tagValue(tags, 'issue') || undefined,
  warned: tags.some(([name]) => name === 'content-warning'),
});

export const magazineAddress = (pubkey: string, identifier: string): string =>
  `${MAGAZINE_KIND}:${pubkey}:${identifier}`;

type Dated = Pick<NostrEvent, 'tags' | 'created_at'>;

export const compareIssuesNewestFirst = (a: Dated, b: Dated): number => publishedAt(b) - publishedAt(a);

const publishedAt = ({ tags, created_at: createdAt }: Dated): number => tagNumber(tags, 'published_at') || createdAt;

export interface MagazinePalette {
  readonly background: string;
  readonly ink: string;
  readonly shadow: string;
  readonly paper: string;
}

const PAPER = '#f6ecd2';
const MAGAZINE_PALETTES: readonly [MagazinePalette, ...MagazinePalette[]] = [
  { background: '#e9b949', ink: '#1f2a44', shadow: '#c8412f', paper: PAPER },
  { background: '#2f7f86', ink: '#fff3d6', shadow: '#1b3f45', paper: PAPER },
  { background: '#b8382b', ink: '#fff3d6', shadow: '#5e1a12', paper: PAPER },
  { background: '#25395e', ink: '#f6e7c1', shadow: '#e5533d', paper: PAPER },
];

/** Derived from the key, so that a magazine has the same colours on every device. */
export function paletteFor(key: string): MagazinePalette {
  let hash = 0;
  for (let at = 0; at < key.length; at++) hash = (Math.imul(hash, 31) + key.charCodeAt(at)) >>> 0;
  return MAGAZINE_PALETTES[hash % MAGAZINE_PALETTES.length] ?? MAGAZINE_PALETTES[0];
}
