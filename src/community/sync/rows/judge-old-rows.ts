import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { OldKeyRule } from '#src/community/protocol/rules/old-key-rule.ts';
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
  if (!standingOf) return { counted: rows, doubtful: NOBODY };
  const standings = new Map(rows.map((row) => [row, standingOf(row)]));
  const strangers = rows.filter((row) => standings.get(row) === 'stranger');
  const known = strangers.length > 0 ? answeredAuthors(rows, strangers, standings) : new Set<Pubkey>();
  const isDoubtful = (row: ChatRow) => standings.get(row) === 'stranger' && !known.has(row.author);
  return {
    counted: rows.filter(
      (row) => standings.get(row) !== 'late' && (!isDoubtful(row) || WRITTEN_KINDS.includes(row.kind)),
    ),
    doubtful: new Set(strangers.filter(isDoubtful).map(({ rumorId }) => rumorId)),
  };
}

/** Under the present key somebody may answer what has only just been written. */
function answeredAuthors(
  rows: readonly ChatRow[],
  strangers: readonly ChatRow[],
  standings: ReadonlyMap<ChatRow, string>,
): ReadonlySet<Pubkey> {
  const epochs = new Set(strangers.map(({ epoch }) => epoch));
  const authors = new Map<string | undefined, Pubkey>(strangers.map(({ author, rumorId }) => [rumorId, author]));
  const answers = rows.filter((row) => epochs.has(row.epoch) && standings.get(row) === 'counts');
  const named = answers.flatMap(({ tags }) =>
    tags.flatMap(([name = '', id]) => (['e', 'E', 'q'].includes(name) ? (authors.get(id) ?? []) : [])),
  );
  return new Set(named);
}
