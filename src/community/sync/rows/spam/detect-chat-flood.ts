// Anyone can create an account, and every member can write, so each device detects and collapses spam by itself. It
// judges by the messages alone.
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import { type CopyLimits, flagCopies } from './flag-copies.ts';
import { flagGibberishRuns } from './flag-gibberish.ts';
import { flagArrivalWaves, flagNewAuthorBursts, flagNewcomerRaids, visitorsOf } from './flag-newcomers.ts';
import type { JoinTimes } from './join-times.ts';
import { groupByAuthor, msAt, type ScreenedRow, type Screening } from './screening.ts';
import { DEFAULT_SPAM_POLICY, SPAM_THRESHOLDS, type SpamPolicy } from './spam-policy.ts';
import { spamTrustedAuthors } from './trusted-authors.ts';

const FLOOD_WINDOW_MS = 300_000;
const ECHO_WINDOW_MS = 3_600_000;
/**
 * From this many flagged rows on, an author is assumed to have spammed all the time between the first and the last of
 * them.
 */
const MIN_ROWS_TO_FILL = 4;
/** How long a member counts as new. */
const SETTLING_MS = 86_400_000;
/** Messages are judged by time spans. If a span contains too many for one check, the next shorter length is used. */
const SPANS_MS = [21_600_000, 1_800_000, 120_000, 10_000, 1_000] as const;
/**
 * Devices read twice as many messages before and after those that they show, so all of them know which spans contain
 * more.
 */
const MAX_TOGETHER = 500;

export interface FloodOptions extends Partial<CopyLimits> {
  readonly policy?: SpamPolicy;
  readonly self?: Pubkey;
  readonly staff?: (member: Pubkey) => boolean;
  /** When members joined, in milliseconds. */
  readonly firstSeen?: JoinTimes;
  /** When the first of them joined. */
  readonly establishedSinceMs?: number;
  /** Members who joined earlier aren't new. Infinity while join dates are unknown: then only copies count. */
  readonly knownSinceMs?: number;
}

export interface FloodVerdict {
  /** The ids of the rows to collapse. */
  readonly flagged: Set<string>;
  readonly trusted: Set<Pubkey>;
}

/** `rows` must be sorted by time. */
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
    flagArrivalWaves(screening, visitors, options.establishedSinceMs);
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
  const firstSeen = new Map<Pubkey, number>();
  for (const { author, ms } of rows) {
    if (firstSeen.has(author)) continue;
    const seenMs = Math.min(ms, known.get(author) ?? Infinity);
    firstSeen.set(author, seenMs < knownSinceMs ? 0 : seenMs);
  }
  return firstSeen;
}

export interface SpamQuestion {
  readonly self?: Pubkey;
  readonly staff?: (member: Pubkey) => boolean;
  readonly policy?: SpamPolicy;
  /** When members joined, in milliseconds. Absent while that is unknown. */
  readonly joinTimes?: JoinTimes;
}

export interface Span {
  readonly startMs: number;
  readonly endMs: number;
}

/** The time spans by which a message may be judged, longest first. */
export const spamSpansAt = (ms: number): Span[] => SPANS_MS.map((lengthMs) => spanAt(ms, lengthMs));

function spanAt(ms: number, lengthMs: number): Span {
  const startMs = Math.floor(ms / lengthMs) * lengthMs;
  return { startMs, endMs: startMs + lengthMs };
}

/**
 * Judges each message by what was written in the same time span, no matter what else is loaded, so that all devices
 * collapse the same messages. `rows` must be sorted by time.
 */
export function screenChat(
  rows: readonly ScreenedRow[],
  { joinTimes, self, staff, policy }: SpamQuestion,
): FloodVerdict {
  const flagged = new Set<string>();
  for (const group of judgedTogether(rows)) {
    const { startMs } = spanAt(msAt(group, 0), SPANS_MS[0]);
    const verdict = detectChatFlood(group, {
      self,
      staff,
      policy,
      firstSeen: joinTimes,
      establishedSinceMs: joinTimes && firstOf(joinTimes),
      knownSinceMs: joinTimes ? startMs - SETTLING_MS : Infinity,
    });
    for (const id of verdict.flagged) flagged.add(id);
  }
  return { flagged, trusted: spamTrustedAuthors(rows, self, staff ?? (() => false)) };
}

function judgedTogether(
  rows: readonly ScreenedRow[],
  [lengthMs, ...shorter]: readonly number[] = SPANS_MS,
): ScreenedRow[][] {
  if (lengthMs === undefined) return [[...rows]];
  const spans = new Map<number, ScreenedRow[]>();
  for (const row of rows) appendTo(spans, spanAt(row.ms, lengthMs).startMs, row);
  return [...spans.values()].flatMap((group) =>
    group.length > MAX_TOGETHER ? judgedTogether(group, shorter) : [group],
  );
}

const firstOf = rememberPerRow((times: JoinTimes): number => {
  let first = Infinity;
  for (const ms of times.values()) first = Math.min(first, ms);
  return first;
});

function fillBetweenFlagged({ rows, self, flagged }: Screening): void {
  if (flagged.size < MIN_ROWS_TO_FILL) return;
  for (const [author, authorRows] of groupByAuthor(rows)) {
    const places = authorRows.flatMap((row, place) => (flagged.has(row) ? [place] : []));
    if (author === self || places.length < MIN_ROWS_TO_FILL) continue;
    for (const row of authorRows.slice(places[0], places.at(-1))) flagged.add(row);
  }
}

const lastScreenings = new WeakMap<readonly ScreenedRow[], { question: SpamQuestion; flagged: ReadonlySet<string> }>();

/** Returns the ids of spam messages among the rows of a channel. These can have any order and kind. */
export function screenChatSpam(rows: readonly ScreenedRow[], question: SpamQuestion): ReadonlySet<string> {
  const last = lastScreenings.get(rows);
  const isSame = (['joinTimes', 'policy', 'self', 'staff'] as const).every(
    (part) => last?.question[part] === question[part],
  );
  if (last && isSame) return last.flagged;
  const { flagged } = screenChat(messagesOf(rows), question);
  lastScreenings.set(rows, { question, flagged });
  return flagged;
}

const suspicions = new WeakMap<readonly ScreenedRow[], { self: Pubkey | undefined; policy: SpamPolicy; is: boolean }>();

/** Whether the rows would contain spam if all authors had just joined. Only then do the join dates matter. */
export function isSuspicious(rows: readonly ScreenedRow[], self: Pubkey | undefined, policy: SpamPolicy): boolean {
  const last = suspicions.get(rows);
  if (last && last.self === self && last.policy === policy) return last.is;
  const is = screenChat(messagesOf(rows), { self, policy, joinTimes: FOUNDER_ONLY }).flagged.size > 0;
  suspicions.set(rows, { self, policy, is });
  return is;
}

const FOUNDER_ONLY: ReadonlyMap<Pubkey, number> = new Map([['founder' as Pubkey, 0]]);

const messagesOf = (rows: readonly ScreenedRow[]): ScreenedRow[] =>
  rows
    .filter(({ kind }) => [CHAT_MESSAGE_KIND, POLL_KIND, COMMENT_KIND].includes(kind))
    .sort((a, b) => a.ms - b.ms || compareTexts(a.rumorId, b.rumorId));
