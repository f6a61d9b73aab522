import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { OldKeyRule, Standing } from '#src/community/protocol/rules/old-key-rule.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import type { ChatRow } from './types.ts';

const WRITTEN_KINDS = [CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND];
const NOBODY: ReadonlySet<string> = new Set();

export interface JudgedRows {
  readonly counted: readonly ChatRow[];
  /** Messages among them that may be older than they say, or younger. */
  readonly doubtful: ReadonlySet<string>;
}

/**
 * What was written under old keys. Of strangers only the messages stay: they may have left before any list was made. Somebody
 * whom a member has answered at that time is none.
 */
export function judgeOldRows(rows: readonly ChatRow[], standingOf: OldKeyRule | undefined): JudgedRows {
  const inQuestion = new Map<ChatRow, Standing>();
  for (const row of standingOf ? rows : []) {
    const standing = standingOf?.(row) ?? 'counts';
    if (standing !== 'counts') inQuestion.set(row, standing);
  }
  // Nearly always.
  if (inQuestion.size === 0) return { counted: rows, doubtful: NOBODY };
  const withStanding = (wanted: Standing) => rows.filter((row) => inQuestion.get(row) === wanted);
  const undisputed = rows.filter((row) => !inQuestion.has(row));
  // What is overdue its author's device sends again, with its own time.
  const sentAgain = new Set(withStanding('overdue').length > 0 ? undisputed.map(wordOf) : []);
  const strangers = withStanding('stranger');
  const answered = answeredAuthors(strangers, undisputed);
  const doubtful = new Set<string>(
    strangers.filter(({ author }) => !answered.has(author)).map(({ rumorId }) => rumorId),
  );
  const counts = (row: ChatRow) => {
    const standing = inQuestion.get(row);
    if (standing === 'overdue') return !sentAgain.has(wordOf(row));
    return standing !== 'late' && (!doubtful.has(row.rumorId) || WRITTEN_KINDS.includes(row.kind));
  };
  return { counted: rows.filter(counts), doubtful };
}

const wordOf = ({ author, content, kind, ms }: ChatRow): string => `${author} ${kind} ${ms} ${content}`;

/** Only under the same keys: later, somebody may answer what has only just been written. */
function answeredAuthors(strangers: readonly ChatRow[], others: readonly ChatRow[]): ReadonlySet<Pubkey> {
  if (strangers.length === 0) return new Set();
  const epochs = new Set(strangers.map(({ epoch }) => epoch));
  const authors = new Map<string | undefined, Pubkey>(strangers.map(({ author, rumorId }) => [rumorId, author]));
  const named = others
    .filter(({ epoch }) => epochs.has(epoch))
    .flatMap(({ tags }) =>
      tags.flatMap(([name = '', id]) => (['e', 'E', 'q'].includes(name) && authors.get(id)) || []),
    );
  return new Set(named);
}
