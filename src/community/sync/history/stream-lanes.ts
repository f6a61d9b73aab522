// Plans how to read a channel's streams from one relay. People who were locked out can write under former keys forever,
// with any date. So each request has a separate limit for what was written there after a key was replaced, and other
// messages don't wait for that.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { LEAST_PAGE } from '#src/core/relay/read-in-pages.ts';
import type { ChannelStream } from '#src/community/protocol/types.ts';

/** A part of the channel that has its own filter. All times are unix seconds, and both ends of a range are included. */
interface Lane {
  readonly authors: readonly string[];
  readonly since: number;
  readonly until: number;
  /** Whether it contains what was written after the key was replaced. */
  readonly isLate: boolean;
  /** The newest second that hasn't been read yet. `Infinity` at the start, 0 at the end. */
  cursor: number;
}

export interface LaneRequest {
  readonly lane: Lane;
  readonly since: number;
  readonly until: number;
  readonly limit: number;
}

/** How far an answer brings a lane. */
export interface LaneStep {
  readonly lane: Lane;
  /** The second in which the answer ended. The relay may have more from it. */
  readonly second?: number;
  /** The lane's next cursor. */
  readonly cursor: number;
}

/** So many late messages are most likely junk, and reading them takes fewer requests with large pages. */
const CROWDED_WRAPS = 500;
/** More than any relay sends. Each stops at its own limit. */
const SECOND_WRAPS = 10_000;

export class StreamLanes {
  readonly #lanes: readonly Lane[];
  /** Whether the lanes in turn have probably ended, so that the next ones are requested as well. */
  #isEnding: boolean;
  /** Whether there were more late messages than the last answer with some could contain. */
  #isCrowded = false;

  constructor(
    streams: readonly ChannelStream[],
    { since = 1, until = Infinity }: { readonly since?: number; readonly until?: number },
  ) {
    const { former, present } = streamAuthors(streams);
    const replacedSecs = Math.max(0, ...streams.map(({ retiredAt = 0 }) => retiredAt));
    const laneOf = (authors: readonly string[], first: number, last: number, isLate = false): Lane => ({
      authors,
      since: Math.max(since, first),
      until: last,
      isLate,
      cursor: Math.min(until, last),
    });
    this.#lanes = [
      laneOf(present, 1, Infinity),
      laneOf(former, 1, replacedSecs),
      laneOf(former, replacedSecs + 1, Infinity, true),
    ].filter((lane) => lane.authors.length > 0 && lane.since <= lane.cursor);
    // Any of them can have the newest messages, and a limited range takes few requests.
    this.#isEnding = until === Infinity || since > 1;
  }

  /** The newest second that hasn't been read yet. `Infinity` at the start, 0 at the end. */
  get cursor(): number {
    return Math.max(0, ...this.#lanes.map(({ cursor }) => cursor));
  }

  /** Lanes that have been read further down wait for the others. */
  nextRequests(pageWraps: number): LaneRequest[] {
    const frontier = this.#frontier();
    const inTurn = this.#lanes.filter(
      ({ cursor, isLate }) => cursor > 0 && (isLate || this.#isEnding || cursor >= frontier),
    );
    const inTime = inTurn.filter(({ isLate }) => !isLate);
    // Late messages may have displaced the others, if the relay has a limit for the whole answer.
    const isAlone = this.#isEnding && this.#isCrowded && inTime.length > 0;
    return (isAlone ? inTime : inTurn).map((lane) => ({
      lane,
      since: lane.since,
      until: lane.cursor,
      // Below the frontier, all but a few would be dropped and requested again.
      limit: lane.isLate && this.#isCrowded && lane.cursor >= frontier ? CROWDED_WRAPS : pageWraps,
    }));
  }

  /**
   * Returns how far the answer to these requests brings the lanes, and its wraps without those that have a gap above
   * them, which are requested again later. `longest`: the length of the relay's longest answer to a filter.
   */
  divide(
    requests: readonly LaneRequest[],
    answer: readonly NostrEvent[],
    { longest, pageWraps }: { readonly longest: number; readonly pageWraps: number },
  ): { readonly steps: readonly LaneStep[]; readonly wraps: readonly NostrEvent[] } {
    const isWhole = answer.length === 0 || answer.length * 2 < Math.min(pageWraps, longest);
    const fullLength = Math.min(pageWraps, Math.max(longest, this.longestPart(answer)));
    const oldest = oldestOf(answer);
    const parts = requests.map(({ lane }) => {
      const own = wrapsIn(lane, answer);
      const isShort = own.length < LEAST_PAGE || own.length * 2 < fullLength;
      // Some relays have a limit for the whole answer. So a short part is only complete down to the oldest event.
      const second = isShort ? oldest : oldestOf(own);
      let end: LaneStep = { lane, second, cursor: second - 1 };
      if (isWhole || second < lane.since) end = { lane, cursor: 0 };
      else if (second > lane.cursor) end = { lane, cursor: lane.cursor };
      return { lane, own, isShort, end };
    });
    this.#isEnding = parts.every(({ isShort, lane }) => isShort || lane.isLate);
    for (const { isShort, lane } of parts) if (lane.isLate) this.#isCrowded = !isShort;
    const frontier = this.#frontier((lane) => parts.find((part) => part.lane === lane)?.end.cursor ?? lane.cursor);
    const isBelow = ({ created_at }: NostrEvent) => created_at <= frontier;
    return {
      steps: parts.map(({ end, lane, own }) => {
        const below = own.filter(isBelow).map(({ created_at }) => created_at);
        return below.length > 0 ? { lane, cursor: Math.max(...below) } : end;
      }),
      wraps: parts.flatMap(({ own }) => own.filter((wrap) => !isBelow(wrap))),
    };
  }

  /** Call this when the seconds in which the answer ended are complete. */
  advance(steps: readonly LaneStep[]): void {
    for (const { cursor, lane } of steps) lane.cursor = cursor < lane.since ? 0 : cursor;
  }

  /** The length of the longest part with a filter of its own. */
  longestPart(answer: readonly NostrEvent[]): number {
    return Math.max(0, ...this.#lanes.map((lane) => wrapsIn(lane, answer).length));
  }

  /** Nothing waits for late messages. */
  #frontier(cursorOf = ({ cursor }: Lane): number => cursor): number {
    return Math.max(0, ...this.#lanes.map((lane) => (lane.isLate ? 0 : cursorOf(lane))));
  }
}

/**
 * The addresses of these streams. Some members keep theirs when the channel's key is replaced. Newcomers don't know when
 * former keys ended. The current stream comes first: in a channel that was private before, former epochs can be higher.
 */
export function streamAuthors(streams: readonly ChannelStream[]) {
  const lasting = streams.filter(({ retiredAt }) => retiredAt === undefined);
  const current = lasting[0]?.epoch;
  const present = new Set<string>(lasting.flatMap(({ epoch, group }) => (epoch === current ? group.pk : [])));
  const former = new Set<string>(streams.flatMap(({ group }) => (present.has(group.pk) ? [] : group.pk)));
  return { present: [...present], former: [...former] };
}

/** Requests what else there is of the seconds in which an answer ended. */
export const restRequests = (steps: readonly LaneStep[]): LaneRequest[] =>
  steps.flatMap(({ lane, second }) =>
    second === undefined ? [] : [{ lane, since: second, until: second, limit: SECOND_WRAPS }],
  );

const wrapsIn = ({ authors, since, until }: Lane, wraps: readonly NostrEvent[]): NostrEvent[] =>
  wraps.filter(({ created_at, pubkey }) => created_at >= since && created_at <= until && authors.includes(pubkey));

const oldestOf = (wraps: readonly NostrEvent[]): number => Math.min(...wraps.map(({ created_at }) => created_at));
