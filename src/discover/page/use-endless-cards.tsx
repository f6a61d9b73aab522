import { startTransition, useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { whenNear } from '#src/media/pictures/when-near.ts';

const AHEAD_PX = 1_200;
/** Loaded without any scrolling. */
const FIRST_PAGES = 2;
const FIRST_CARDS = 24;
/** Two rows. More at a time would interrupt scrolling. */
const MORE_CARDS = 8;
const MORE_AT_ONCE = 96;
/** Pause after a page has failed to load. It doubles with each further failure. */
const FIRST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 60_000;

/** State of an infinite query. */
export interface EndlessFeed {
  readonly hasNextPage: boolean;
  readonly isFetchingNextPage: boolean;
  readonly fetchNextPage: () => unknown;
  readonly pageCount: number;
  /** When the next page failed to load. Undefined once a page has loaded. */
  readonly failedMs?: number | undefined;
}

export interface EndlessCards {
  /** Number of cards to render. */
  readonly drawn: number;
  /** Has to be rendered below the cards. */
  readonly end: ReactNode;
}

/**
 * Renders cards and loads pages as the user scrolls, so that thousands of cards cost nothing until then. With
 * `isWhole`, all of them are rendered, in parts that keep the page responsive.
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

/** Whether to wait before asking relays that haven't answered. Ends early when the network returns. */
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
