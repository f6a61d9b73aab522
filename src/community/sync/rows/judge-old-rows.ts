import type { OldKeyRule, Standing } from '#src/community/protocol/rules/old-key-rule.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, DELETION_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import type { ChatRow } from './types.ts';

const WRITTEN_KINDS = [CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND];
/** These kinds also count for unknown authors. Otherwise, their own messages would reappear without the corrections. */
const CORRECTION_KINDS = [CHANNEL_EDIT_KIND, DELETION_KIND];
const NOTHING: ReadonlySet<string> = new Set();

/** The tags with which a reply names a message. */
export const ANSWER_TAGS: readonly string[] = ['e', 'E', 'q'];

export interface JudgedRows {
  readonly counted: readonly ChatRow[];
  /** Messages among them whose date may be wrong. */
  readonly doubtful: ReadonlySet<string>;
  /** Messages that are left out until their authors have been looked up. */
  readonly awaited: ReadonlySet<string>;
}

/**
 * Judges what was written under old keys. Unknown authors may have left before the first member list was made, so their
 * messages stay. Each is doubtful unless a known member has replied to it at that time, here or in `answers`.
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
  // The usual case.
  if (inQuestion.size === 0) return { counted: rows, doubtful: NOTHING, awaited: NOTHING };
  const withStanding = (wanted: Standing) => rows.filter((row) => inQuestion.get(row) === wanted);
  const undisputed = rows.filter((row) => !inQuestion.has(row));
  // The author's device sends overdue messages again, with their original time. Such a copy replaces the old one.
  const sentAgain = new Set(withStanding('overdue').length > 0 ? undisputed.map(wordOf) : []);
  const counts = (row: ChatRow) => {
    const standing = inQuestion.get(row);
    if (standing === 'overdue') return !sentAgain.has(wordOf(row));
    if (standing === 'doubtful') return WRITTEN_KINDS.includes(row.kind) || CORRECTION_KINDS.includes(row.kind);
    return (standing !== 'late' && standing !== 'awaited') || row.kind === DELETION_KIND;
  };
  const voices = [...undisputed, ...answers.filter((row) => standingOf?.(row) === 'counts')];
  const awaited = withStanding('awaited').filter(({ kind }) => WRITTEN_KINDS.includes(kind));
  return {
    counted: rows.filter(counts),
    doubtful: doubtfulMessages(rows, withStanding('doubtful'), voices),
    awaited: awaited.length > 0 ? new Set(awaited.map(({ rumorId }) => rumorId)) : NOTHING,
  };
}

const wordOf = ({ author, content, kind, ms }: ChatRow): string => `${author} ${kind} ${ms} ${content}`;

function doubtfulMessages(
  rows: readonly ChatRow[],
  doubtful: readonly ChatRow[],
  voices: readonly ChatRow[],
): ReadonlySet<string> {
  if (doubtful.length === 0) return NOTHING;
  // Only replies under the same key count. Later ones may be to a message that was only written then.
  const answered = new Set(
    voices
      .filter(({ kind }) => WRITTEN_KINDS.includes(kind))
      .flatMap(({ epoch, tags }) =>
        tags.flatMap(([name = '', id]) => (ANSWER_TAGS.includes(name) ? [`${epoch} ${id}`] : [])),
      ),
  );
  // A reply vouches for the message as it was then, not for what its author has changed since.
  const authors = new Map<string, string>(rows.map(({ author, rumorId }) => [rumorId, author]));
  const changed = doubtful.flatMap((row) => {
    const target = row.kind === CHANNEL_EDIT_KIND ? firstETagId(row) : undefined;
    return target && authors.get(target) === row.author ? [target] : [];
  });
  const unanswered = doubtful.filter(({ epoch, rumorId }) => !answered.has(`${epoch} ${rumorId}`));
  return new Set([...unanswered.map(({ rumorId }) => rumorId), ...changed]);
}
