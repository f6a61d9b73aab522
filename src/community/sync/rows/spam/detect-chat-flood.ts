// Anybody can make an account, and every member can write, so each device folds spam away by itself. It judges by the
// rows alone.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { type CopyLimits, flagCopies } from './flag-copies.ts';
import { flagGibberishRuns } from './flag-gibberish.ts';
import { flagArrivalWaves, flagNewAuthorBursts, flagNewcomerRaids, visitorsOf } from './flag-newcomers.ts';
import { groupByAuthor, type ScreenedRow, type Screening } from './screening.ts';
import { DEFAULT_SPAM_POLICY, SPAM_THRESHOLDS, type SpamPolicy } from './spam-policy.ts';
import { spamTrustedAuthors } from './trusted-authors.ts';

const FLOOD_WINDOW_MS = 300_000;
const ECHO_WINDOW_MS = 3_600_000;
/** With so many flagged rows an author is at it all the time between the first and the last of them. */
const MIN_ROWS_TO_FILL = 4;

export interface FloodOptions extends Partial<CopyLimits> {
  readonly policy?: SpamPolicy;
  readonly self?: Pubkey;
  readonly staff?: (member: Pubkey) => boolean;
  /** When people were first seen in the channel, in milliseconds. */
  readonly firstSeen?: ReadonlyMap<Pubkey, number>;
  readonly establishedSinceMs?: number;
}

export interface FloodVerdict {
  /** The ids of the rows to fold away. */
  readonly flagged: Set<string>;
  readonly trusted: Set<Pubkey>;
}

/** `rows` are in the order of their times. */
export function detectChatFlood(
  rows: readonly ScreenedRow[],
  { policy = DEFAULT_SPAM_POLICY, self, staff = () => false, ...options }: FloodOptions = {},
): FloodVerdict {
  const { min, echo } = SPAM_THRESHOLDS[policy.sensitivity];
  const limits: CopyLimits = {
    minMessages: options.minMessages ?? min,
    windowMs: options.windowMs ?? FLOOD_WINDOW_MS,
    echoMin: options.echoMin ?? echo,
    echoWindowMs: options.echoWindowMs ?? ECHO_WINDOW_MS,
  };
  const trusted = spamTrustedAuthors(rows, self, staff);
  const screened = policy.exemptBridged ? rows.filter(({ tags }) => !tags.some(([name]) => name === 'proxy')) : rows;
  if (screened.length < Math.min(limits.minMessages, limits.echoMin)) return { flagged: new Set(), trusted };

  const screening: Screening = {
    rows: screened,
    self,
    firstSeen: firstSeenIn(screened, options.firstSeen),
    flagged: new Set(),
  };
  flagCopies(screening, limits);
  if (policy.sensitivity !== 'relaxed') {
    const visitors = visitorsOf(screening);
    flagNewAuthorBursts(screening, visitors);
    flagArrivalWaves(screening, visitors);
    flagNewcomerRaids(screening, trusted, options.establishedSinceMs);
    flagGibberishRuns(screening);
  }
  fillBetweenFlagged(screening);
  const flagged = [...screening.flagged].filter(({ author }) => !trusted.has(author));
  return { flagged: new Set(flagged.map(({ rumorId }) => rumorId)), trusted };
}

function firstSeenIn(rows: readonly ScreenedRow[], known: FloodOptions['firstSeen'] = new Map()): Map<Pubkey, number> {
  const firstSeen = new Map(known);
  for (const { author, ms } of rows) if (ms < (firstSeen.get(author) ?? Infinity)) firstSeen.set(author, ms);
  return firstSeen;
}

function fillBetweenFlagged({ rows, self, flagged }: Screening): void {
  if (flagged.size < MIN_ROWS_TO_FILL) return;
  for (const [author, own] of groupByAuthor(rows)) {
    const places = own.flatMap((row, place) => (flagged.has(row) ? [place] : []));
    if (author === self || places.length < MIN_ROWS_TO_FILL) continue;
    for (const row of own.slice(places[0], places.at(-1))) flagged.add(row);
  }
}

interface Screened {
  readonly self: Pubkey | undefined;
  readonly staff: FloodOptions['staff'];
  readonly policy: SpamPolicy;
  readonly flagged: ReadonlySet<string>;
}

const lastScreenings = new WeakMap<readonly ScreenedRow[], Screened>();

/** The ids of spam among the rows of a channel, in any order and of any kind. */
export function screenChatSpam(
  rows: readonly ScreenedRow[],
  self?: Pubkey,
  staff?: (member: Pubkey) => boolean,
  policy: SpamPolicy = DEFAULT_SPAM_POLICY,
): ReadonlySet<string> {
  const last = lastScreenings.get(rows);
  if (last && last.self === self && last.staff === staff && last.policy === policy) return last.flagged;
  const messages = rows.filter(({ kind }) => [CHAT_MESSAGE_KIND, POLL_KIND, COMMENT_KIND].includes(kind));
  const { flagged } = detectChatFlood(
    messages.sort((a, b) => a.ms - b.ms),
    { self, staff, policy },
  );
  lastScreenings.set(rows, { self, staff, policy, flagged });
  return flagged;
}
