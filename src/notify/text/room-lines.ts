// A room has one notification, which lists its last messages. What their authors change or delete must not stay there.
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { NOTIFICATION_BADGE } from './notification-text.ts';

export const MAX_LINES = 5;

export interface RoomLine {
  readonly text: string;
  /** Which message it is; empty where an older build has written it. */
  readonly mark: string;
}

/** As a notification carries its lines along, the newest last. */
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

/** Whether a line is about the message that this one changes or deletes. A changed one keeps its date, and not its id. */
export function isAbout(mark: string, { author, createdAt, datedSecs = createdAt, deletes }: NotifyCandidate): boolean {
  const [writer, secs, id = ''] = mark.split(',');
  return writer === author && (deletes ? deletes.includes(id) : secs === `${datedSecs}`);
}

/** `text` is what the message says now; nothing when it is gone. The same lines when none is about it. */
export function correctLines<Line extends RoomLine>(
  lines: readonly Line[],
  correction: NotifyCandidate,
  text: string | undefined,
): readonly Line[] {
  const meant = lines.filter(({ mark }) => isAbout(mark, correction));
  // Of two messages of one second nobody knows which was changed, until one of them is deleted.
  if (meant.length === 0 || (!correction.deletes && meant.length > 1)) return lines;
  return text === undefined
    ? lines.filter((line) => !meant.includes(line))
    : lines.map((line) => (meant.includes(line) ? { ...line, text, mark: markOf(correction) } : line));
}

/** Has what a notification lists corrected, without a sound. `show` puts another in its place. */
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
