// The file names of recordings, which are created from a template with variables.

export const DEFAULT_RECORDING_TEMPLATE = '%host/%date %time/%user';
export const RECORDING_NAME_VARIABLES = ['%user', '%date', '%time', '%host', '%channel'] as const;

const MAX_SEGMENT_LENGTH = 120;

export interface RecordingNameVars {
  /** Name of the recorded person. */
  readonly user: string;
  /** Start of the recording. */
  readonly date: Date;
  readonly host: string;
  readonly channel: string;
}

/**
 * Returns the folders, followed by the file name without extension. With `perUser`, each name contains the recorded
 * person.
 */
export function expandRecordingName(
  template: string,
  { user, date, host, channel }: RecordingNameVars,
  { perUser }: { readonly perUser: boolean },
): string[] {
  const values: Readonly<Record<string, string>> = {
    '%user': sanitizeFileNameSegment(user) || 'user',
    '%date': formatRecordingDate(date),
    '%time': formatRecordingTime(date),
    '%host': sanitizeFileNameSegment(host) || 'OSTREL',
    '%channel': sanitizeFileNameSegment(channel) || 'call',
  };
  const wanted = template.trim() || DEFAULT_RECORDING_TEMPLATE;
  const whole = perUser && !wanted.includes('%user') ? `${wanted} - %user` : wanted;
  // All in one step, so that a user called "%date" keeps that name.
  const fill = (piece: string) => piece.replace(/%(?:user|date|time|host|channel)/g, (name) => values[name] ?? name);
  const segments = whole
    .split(/[/\\]+/)
    .map((piece) => sanitizeFileNameSegment(fill(piece)))
    .filter(Boolean);
  return segments.length > 0 ? segments : [values['%user'] ?? 'user'];
}

/** A name that works in every file system. Empty if nothing is left. */
function sanitizeFileNameSegment(text: string): string {
  const safe = text
    // eslint-disable-next-line no-control-regex -- these are what has to go
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/[/\\:*?"<>|]/g, '_');
  return trimDots(Array.from(trimDots(safe)).slice(0, MAX_SEGMENT_LENGTH).join(''));
}

const trimDots = (text: string): string => text.replace(/^[.\s]+|[.\s]+$/g, '');

/** Adds a number if such a file exists. Many file systems ignore case. */
export function uniqueFileName(base: string, extension: string, existing: Iterable<string>): string {
  const taken = new Set(Array.from(existing, (name) => name.toLowerCase()));
  let name = `${base}.${extension}`;
  for (let count = 2; taken.has(name.toLowerCase()); count++) name = `${base} (${count}).${extension}`;
  return name;
}

/** In local time, such as 2026-01-31. */
const formatRecordingDate = (date: Date): string =>
  [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-');
/** Such as 18-05-09. */
const formatRecordingTime = (date: Date): string =>
  [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join('-');

const twoDigits = (value: number): string => String(value).padStart(2, '0');
