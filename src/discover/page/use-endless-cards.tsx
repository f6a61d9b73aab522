import { startTransition, useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { whenNear } from '#src/media/pictures/when-near.ts';

const AHEAD_PX = 1_200;
/** They are read without any scrolling. */
const FIRST_PAGES = 2;
const FIRST_CARDS = 24;
/** Two rows: more at once would hold up the scrolling. */
const MORE_CARDS = 8;
const MORE_AT_ONCE = 96;
/** After a page that hasn't come. Each further one is followed by twice the pause. */
const FIRST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 60_000;

/** What an infinite query tells of itself. */
export interface EndlessFeed {
  readonly hasNextPage: boolean;
  readonly isFetchingNextPage: boolean;
  readonly fetchNextPage: () => unknown;
  readonly pageCount: number;
  /** When the next page has failed to come, until one comes. */
  readonly failedMs?: number | undefined;
}

export interface EndlessCards {
  /** How many of the cards are drawn by now. */
  readonly drawn: number;
  /** Stands below them. */
  readonly end: ReactNode;
}

/**
 * Cards are drawn, and pages read, as the reader comes to them. Thousands that wait cost nothing. With `isWhole` all are
 * drawn, some at a time, so that the page goes on meanwhile.
 */
export function useEndlessCards(count: number, feed: EndlessFeed, isWhole = false): EndlessCards {
  const { hasNextPage, isFetchingNextPage, pageCount } = feed;
  const [drawn, setDrawn] = useState(FIRST_CARDS);
  const [end, setEnd] = useState<HTMLElement | null>(null);
  const isAll = drawn >= count;
  const isPaused = useIsPaused(feed.failedMs);
  const drawMore = (more: number) => startTransition(() => setDrawn(drawn + more));
  const goOn = useEffectEvent(() => {
    if (!isAll) drawMore(MORE_CARDS);
    else if (hasNextPage && !isFetchingNextPage && !isPaused) void feed.fetchNextPage();
  });
  const drawAll = useEffectEvent(() => drawMore(MORE_AT_ONCE));
  const readOn = useEffectEvent(() => void feed.fetchNextPage());

  useEffect(
    () => (end ? whenNear(end, AHEAD_PX, goOn) : undefined),
    [end, drawn, count, hasNextPage, isFetchingNextPage, isPaused],
  );
  useEffect(() => {
    if (isWhole && !isAll) drawAll();
  }, [isWhole, isAll, drawn]);
  const isShort = pageCount > 0 && pageCount < FIRST_PAGES && hasNextPage && !isFetchingNextPage && !isPaused;
  useEffect(() => {
    if (isShort) readOn();
  }, [isShort]);

  return {
    drawn,
    end: (
      <div ref={setEnd} aria-hidden={!isFetchingNextPage} className="flex min-h-8 justify-center py-2">
        {isFetchingNextPage && <Spinner className="size-5" />}
      </div>
    ),
  };
}

/** Relays that don't answer are left alone for a while, at most until the network is back. */
function useIsPaused(failedMs: number | undefined): boolean {
  const [endedMs, setEndedMs] = useState<number>();
  const pauseMs = useRef(FIRST_PAUSE_MS);
  useEffect(() => {
    if (failedMs === undefined) {
      pauseMs.current = FIRST_PAUSE_MS;
      return undefined;
    }
    const end = () => setEndedMs(failedMs);
    const startAnew = () => {
      pauseMs.current = FIRST_PAUSE_MS;
      end();
    };
    const timer = setTimeout(end, pauseMs.current);
    pauseMs.current = Math.min(2 * pauseMs.current, LONGEST_PAUSE_MS);
    window.addEventListener('online', startAnew);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('online', startAnew);
    };
  }, [failedMs]);
  return failedMs !== undefined && failedMs !== endedMs;
}
