import type { OldKeyRule, Standing } from '#src/community/protocol/rules/old-key-rule.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, DELETION_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import type { ChatRow } from './types.ts';

const WRITTEN_KINDS = [CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND];
/** What else counts of people whom nobody knows, or their own messages would come back as they were. */
const CORRECTION_KINDS = [CHANNEL_EDIT_KIND, DELETION_KIND];
const NOTHING: ReadonlySet<string> = new Set();

/** By these an answer names the message. */
export const ANSWER_TAGS: readonly string[] = ['e', 'E', 'q'];

export interface JudgedRows {
  readonly counted: readonly ChatRow[];
  /** Messages among them that may be older than they say, or younger. */
  readonly doubtful: ReadonlySet<string>;
}

/**
 * What was written under old keys. People whom nobody knows may have left before any list was made, so their messages stay.
 * Each is doubtful unless somebody known has answered it at that time, here or in `answers`.
 */
export function judgeOldRows(
  rows: readonly ChatRow[],
  standingOf: OldKeyRule | undefined,
  answers: readonly ChatRow[] = [],
): JudgedRows {
  const inQuestion = new Map<ChatRow, Standing>();
  for (const row of standingOf ? rows : []) {
    const standing = standingOf?.(row) ?? 'counts';
    if (standing !== 'counts') inQuestion.set(row, standing);
  }
  // Nearly always.
  if (inQuestion.size === 0) return { counted: rows, doubtful: NOTHING };
  const withStanding = (wanted: Standing) => rows.filter((row) => inQuestion.get(row) === wanted);
  const undisputed = rows.filter((row) => !inQuestion.has(row));
  // What is overdue its author's device sends again, with its own time.
  const sentAgain = new Set(withStanding('overdue').length > 0 ? undisputed.map(wordOf) : []);
  const counts = (row: ChatRow) => {
    const standing = inQuestion.get(row);
    if (standing === 'overdue') return !sentAgain.has(wordOf(row));
    if (standing === 'doubtful') return WRITTEN_KINDS.includes(row.kind) || CORRECTION_KINDS.includes(row.kind);
    return standing !== 'late' || row.kind === DELETION_KIND;
  };
  const voices = [...undisputed, ...answers.filter((row) => standingOf?.(row) === 'counts')];
  return { counted: rows.filter(counts), doubtful: doubtfulMessages(rows, withStanding('doubtful'), voices) };
}

const wordOf = ({ author, content, kind, ms }: ChatRow): string => `${author} ${kind} ${ms} ${content}`;

function doubtfulMessages(
  rows: readonly ChatRow[],
  doubtful: readonly ChatRow[],
  voices: readonly ChatRow[],
): ReadonlySet<string> {
  if (doubtful.length === 0) return NOTHING;
  // Only under the same key: later, somebody may answer what has only just been written.
  const answered = new Set(
    voices
      .filter(({ kind }) => WRITTEN_KINDS.includes(kind))
      .flatMap(({ epoch, tags }) =>
        tags.flatMap(([name = '', id]) => (ANSWER_TAGS.includes(name) ? [`${epoch} ${id}`] : [])),
      ),
  );
  // An answer stands for what was there, not for what the author makes of it since.
  const authors = new Map<string, string>(rows.map(({ author, rumorId }) => [rumorId, author]));
  const changed = doubtful.flatMap((row) => {
    const target = row.kind === CHANNEL_EDIT_KIND ? firstETagId(row) : undefined;
    return target && authors.get(target) === row.author ? [target] : [];
  });
  const unanswered = doubtful.filter(({ epoch, rumorId }) => !answered.has(`${epoch} ${rumorId}`));
  return new Set([...unanswered.map(({ rumorId }) => rumorId), ...changed]);
}
