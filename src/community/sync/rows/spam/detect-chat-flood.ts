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
const SETTLING_MS = 86_400_000;

export interface FloodOptions extends Partial<CopyLimits> {
  readonly policy?: SpamPolicy;
  readonly self?: Pubkey;
  readonly staff?: (member: Pubkey) => boolean;
  /** When people were first seen in the channel, in milliseconds. */
  readonly firstSeen?: ReadonlyMap<Pubkey, number>;
  readonly establishedSinceMs?: number;
  /**
   * Whoever wrote before this time may have been here for ever. Infinity for as long as nobody knows who is new: then
   * only copies count.
   */
  readonly knownSinceMs?: number;
}

export interface FloodVerdict {
  /** The ids of the rows to fold away. */
  readonly flagged: Set<string>;
  readonly trusted: Set<Pubkey>;
}

/** `rows` are in the order of their times. */
export function detectChatFlood(
  rows: readonly ScreenedRow[],
  { policy = DEFAULT_SPAM_POLICY, self, staff = () => false, knownSinceMs = 0, ...options }: FloodOptions = {},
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
    firstSeen: firstSeenIn(screened, options.firstSeen, knownSinceMs),
    flagged: new Set(),
  };
  flagCopies(screening, limits);
  if (policy.sensitivity !== 'relaxed' && knownSinceMs < Infinity) {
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

function firstSeenIn(
  rows: readonly ScreenedRow[],
  known: FloodOptions['firstSeen'] = new Map(),
  knownSinceMs: number,
): Map<Pubkey, number> {
  const firstSeen = new Map(known);
  for (const { author, ms } of rows) if (ms < (firstSeen.get(author) ?? Infinity)) firstSeen.set(author, ms);
  for (const [author, ms] of firstSeen) if (ms < knownSinceMs) firstSeen.set(author, 0);
  return firstSeen;
}

/** `firstSeen` begins with this device's history, and for a day everybody in it seems to be new. */
export function knownSinceMs(firstSeen: FloodOptions['firstSeen']): number {
  const times = [...(firstSeen?.values() ?? [])];
  return times.reduce((first, ms) => Math.min(first, ms), Infinity) + SETTLING_MS;
}

function fillBetweenFlagged({ rows, self, flagged }: Screening): void {
  if (flagged.size < MIN_ROWS_TO_FILL) return;
  for (const [author, own] of groupByAuthor(rows)) {
    const places = own.flatMap((row, place) => (flagged.has(row) ? [place] : []));
    if (author === self || places.length < MIN_ROWS_TO_FILL) continue;
    for (const row of own.slice(places[0], places.at(-1))) flagged.add(row);
  }
}

type Question = readonly [
  self: Pubkey | undefined,
  policy: SpamPolicy,
  /** Nothing as long as nobody knows. */
  firstSeen?: FloodOptions['firstSeen'],
];

const lastScreenings = new WeakMap<readonly ScreenedRow[], { question: Question; flagged: ReadonlySet<string> }>();

/** The ids of spam among the rows of a channel, in any order and of any kind. */
export function screenChatSpam(rows: readonly ScreenedRow[], ...question: Question): ReadonlySet<string> {
  const last = lastScreenings.get(rows);
  if (last?.question.every((value, at) => value === question[at])) return last.flagged;
  const [self, policy, firstSeen] = question;
  const options = { self, policy, firstSeen, knownSinceMs: knownSinceMs(firstSeen) };
  const { flagged } = detectChatFlood(messagesOf(rows), options);
  lastScreenings.set(rows, { question: [self, policy, firstSeen], flagged });
  return flagged;
}

const suspicions = new WeakMap<readonly ScreenedRow[], { self: Pubkey | undefined; policy: SpamPolicy; is: boolean }>();

/** Whether there would be spam among the rows if nobody had been here before: only then it matters who has. */
export function isSuspicious(rows: readonly ScreenedRow[], self: Pubkey | undefined, policy: SpamPolicy): boolean {
  const last = suspicions.get(rows);
  if (last && last.self === self && last.policy === policy) return last.is;
  const is = detectChatFlood(messagesOf(rows), { self, policy }).flagged.size > 0;
  suspicions.set(rows, { self, policy, is });
  return is;
}

const messagesOf = (rows: readonly ScreenedRow[]): ScreenedRow[] =>
  rows.filter(({ kind }) => [CHAT_MESSAGE_KIND, POLL_KIND, COMMENT_KIND].includes(kind)).sort((a, b) => a.ms - b.ms);
