// Each room has one notification, which lists its last messages. If their authors edit or delete them, the notification
// is updated.
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { NOTIFICATION_BADGE } from './notification-text.ts';

export const MAX_LINES = 5;

export interface RoomLine {
  readonly text: string;
  /** Identifies the message. Empty if an older version has stored the line. */
  readonly mark: string;
}

/** Stored in the notification's data, oldest first. */
export interface KeptLines {
  readonly lines: readonly string[];
  readonly marks?: readonly string[];
}

export const keepLines = (lines: readonly RoomLine[]): KeptLines => ({
  lines: lines.map(({ text }) => text),
  marks: lines.map(({ mark }) => mark),
});

export const readLines = ({ lines = [], marks = [] }: Partial<KeptLines> = {}): RoomLine[] =>
  lines.map((text, at) => ({ text, mark: marks[at] ?? '' }));

export const markOf = ({ author, createdAt, datedSecs = createdAt, eventId }: NotifyCandidate): string =>
  [author, datedSecs, eventId].join();

/** When the marked message was sent, to the second. */
export const markedMs = (mark: string): number => Number(mark.split(',')[1] ?? 0) * 1000;

/**
 * Whether the candidate edits or deletes the message with this mark. An edited message keeps its date, but not its id.
 */
export function isAbout(mark: string, { author, createdAt, datedSecs = createdAt, deletes }: NotifyCandidate): boolean {
  const [writer, secs, id = ''] = mark.split(',');
  return writer === author && (deletes ? deletes.includes(id) : secs === `${datedSecs}`);
}

/** `text`: the new text, or undefined if the message was deleted. Returns `lines` itself if none is affected. */
export function correctLines<Line extends RoomLine>(
  lines: readonly Line[],
  correction: NotifyCandidate,
  text: string | undefined,
): readonly Line[] {
  const meant = lines.filter(({ mark }) => isAbout(mark, correction));
  // If two messages have the same author and second, it is unknown which one was edited, until one of them is deleted.
  if (meant.length === 0 || (!correction.deletes && meant.length > 1)) return lines;
  return text === undefined
    ? lines.filter((line) => !meant.includes(line))
    : lines.map((line) => (meant.includes(line) ? { ...line, text, mark: markOf(correction) } : line));
}

/** Updates the messages listed in a notification, without a sound. `show` replaces the notification. */
export async function correctNotification(
  shown: Notification,
  correction: NotifyCandidate,
  text: string | undefined,
  show: (title: string, options: NotificationOptions) => unknown,
): Promise<void> {
  const data = shown.data as Partial<KeptLines> | null | undefined;
  const lines = readLines(data ?? undefined);
  const corrected = correctLines(lines, correction, text);
  if (corrected === lines) return;
  if (corrected.length === 0) {
    shown.close();
    return;
  }
  const { icon, tag, title } = shown;
  const kept = keepLines(corrected);
  await show(title, {
    body: kept.lines.join('\n'),
    silent: true,
    tag,
    data: { ...data, ...kept },
    badge: NOTIFICATION_BADGE,
    ...(icon && { icon }),
  });
}
