// The custom fields of a profile: pairs of a label and a value in its JSON. The type of a field is derived from both.
import { parseJsonObject } from '#src/core/shapes.ts';

export type MediaAccept = 'audio/*' | 'image/*' | 'video/*';

export interface ProfileField {
  readonly label: string;
  readonly value: string;
  readonly type: 'text' | 'wallet' | 'media';
  /** The kind of file that a media field is for. */
  readonly accept?: MediaAccept | undefined;
  readonly placeholder?: string | undefined;
}

export const WALLET_TICKERS = [
  '$BTC',
  '$ETH',
  '$SOL',
  '$XMR',
  '$LTC',
  '$DOGE',
  '$ADA',
  '$DOT',
  '$XRP',
  '$MATIC',
] as const;

/** Some file extensions are used for several kinds. The first match wins. */
const EXTENSIONS: readonly (readonly [MediaAccept, RegExp])[] = [
  ['audio/*', /\.(mp3|mpga|ogg|oga|wav|flac|aac|m4a|opus|weba|webm|spx|caf)(\?.*)?$/i],
  ['image/*', /\.(jpe?g|png|gif|webp|svg|avif)(\?.*)?$/i],
  ['video/*', /\.(mp4|webm|mov|qt)(\?.*)?$/i],
];
const MEDIA_FILE = /^https?:\/\/.*\.(jpe?g|png|gif|webp|svg|avif|mp4|webm|mov|mp3|ogg|wav|flac)(\?.*)?$/i;
/** Media servers name files by their hash. */
const NAMED_BY_HASH = /\/[\da-f]{64}(\.[a-z\d]+)?(\?.*)?$/i;
const WEB_ADDRESS = /^https?:\/\//i;

/** The fields to show and edit. Leaves out entries without a value. Empty if one of the others can't be parsed. */
export function parseProfileFields(content: string): ProfileField[] {
  const pairs = storedFields(content).filter((entry) => Array.isArray(entry) && entry.length >= 2);
  const rows = pairs.map(parseField);
  return rows.includes(undefined) ? [] : (rows as ProfileField[]);
}

/** Everything under "fields" in a profile, even if it is invalid. */
export function storedFields(content: string): readonly unknown[] {
  const fields = parseJsonObject(content)?.['fields'];
  return Array.isArray(fields) ? fields : [];
}

/**
 * The new list of stored fields, after the user has changed `seen` into `edited`. Entries that the user never saw come
 * first.
 */
export function editFields(
  stored: readonly unknown[],
  seen: readonly ProfileField[],
  edited: readonly ProfileField[],
): readonly unknown[] {
  const unseen = stored.filter((entry) => {
    const field = parseField(entry);
    return !field || !seen.some(({ label, value }) => label === field.label && value === field.value);
  });
  const complete = edited.filter(({ label, value }) => label.trim() && value.trim());
  return [...unseen, ...complete.map(({ label, value }) => [label, value])];
}

/**
 * Puts the address of an uploaded file into the field for which it was chosen, even if rows were moved meanwhile. Does
 * nothing if that row was removed.
 */
export function withUpload(
  rows: readonly ProfileField[],
  index: number,
  field: ProfileField,
  url: string,
): readonly ProfileField[] {
  const isLike = (row: ProfileField | undefined) => row?.accept === field.accept && row?.value === field.value;
  const known = rows.indexOf(field);
  const at = known < 0 && isLike(rows[index]) ? index : known;
  return rows.map((row, place) => (place === at ? { ...row, value: url } : row));
}

function profileFieldKind(label: string, value: string): ProfileField['type'] {
  if ((WALLET_TICKERS as readonly string[]).includes(tickerOf(label))) return 'wallet';
  const isMedia = MEDIA_FILE.test(value) || (WEB_ADDRESS.test(value) && NAMED_BY_HASH.test(value));
  return isMedia ? 'media' : 'text';
}

const mediaAcceptFromUrl = (url: string): MediaAccept | undefined =>
  EXTENSIONS.find(([, pattern]) => pattern.test(url))?.[0];

export type MediaDoubt = 'mismatch' | 'unknown';

/** Why an address may not work in a field of this kind. */
export function mediaDoubt(text: string, accept: MediaAccept | undefined): MediaDoubt | undefined {
  const url = text.trim();
  if (!accept || !WEB_ADDRESS.test(url) || NAMED_BY_HASH.test(url)) return undefined;
  const kinds = EXTENSIONS.filter(([, pattern]) => pattern.test(url)).map(([kind]) => kind);
  if (kinds.length === 0) return 'unknown';
  return kinds.includes(accept) ? undefined : 'mismatch';
}

const tickerOf = (label: string): string => `$${label.replace(/^\$/, '').toUpperCase()}`;

function parseField(entry: unknown): ProfileField | undefined {
  if (!Array.isArray(entry)) return undefined;
  const [label, value] = entry as unknown[];
  if (typeof label !== 'string' || typeof value !== 'string') return undefined;
  const type = profileFieldKind(label, value);
  if (type === 'media') return { label, value, type, accept: mediaAcceptFromUrl(value) };
  return { label: type === 'wallet' && !label.startsWith('$') ? tickerOf(label) : label, value, type };
}
