import type { BoundedMap } from '#src/core/bounded-map.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { takeOverWays } from '#src/shell/routes/router.tsx';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import { copyScreen, isDrawn, isStillTrue, type KeptScreen } from './kept-screen.ts';

/** A page in the background draws no frame. */
const MAX_FRAME_MS = 100;
/** For a room that comes to look different after all. */
const MAX_STAND_IN_MS = 2_000;

interface Stage {
  readonly communityId: string;
  /** Where the channels of the community are drawn. */
  readonly room: HTMLElement;
  /** Lies over it. */
  readonly place: Element;
  /** By channel. */
  readonly screens: BoundedMap<string, KeptScreen>;
}

export interface ScreenStage {
  /** Keeps what can be seen of the channel at the address, which is about to be left. */
  readonly keepScreen: (address: string) => void;
  readonly close: Release;
}

/**
 * Until closed, a way to a channel that has been left before shows its screen in the next frame. The page then goes there as
 * ever.
 */
export function showScreensFirst({ communityId, place, room, screens }: Stage): ScreenStage {
  let stay: Release = () => {};
  let endStandIn: Release = () => {};
  let isLeading = false;
  const release = takeOverWays(({ from, to }, go) => {
    // A link changes the address by this way too.
    if (isLeading) return go();
    const lead = () => {
      isLeading = true;
      go();
      isLeading = false;
    };
    stay(); // Somebody was quicker than the frame.
    if (from === to) return lead();
    endStandIn();
    const screen = screens.get(channelAt(to, communityId) ?? '');
    if (!screen || !isStillTrue(screen)) return lead();
    endStandIn = standIn(screen, place, room);
    stay = afterFrame(lead);
  });
  return {
    keepScreen(address) {
      const channelId = channelAt(address, communityId);
      // Whoever goes on before it is drawn has not seen it otherwise.
      if (!channelId || !isDrawn(room)) return;
      const screen = copyScreen(room);
      if (screen) screens.renew(channelId, screen);
      else screens.delete(channelId);
    },
    close() {
      release();
      stay();
      endStandIn();
    },
  };
}

/** Nothing for a message, a thread or a pane. */
export function channelAt(path: string, communityId: string): string | undefined {
  const route = parseRoutePath(path);
  if (route?.kind !== 'tavrine' || route.communityId !== communityId) return undefined;
  return route.pane || route.messageId || route.threadRoot ? undefined : route.channelId;
}

/** Until the room has the same messages. */
function standIn({ page, topId }: KeptScreen, place: Element, room: Element): Release {
  const watcher = new MutationObserver(() => {
    if (room.querySelector(`[${EVENT_ID}="${CSS.escape(topId)}"]`)) end();
  });
  const timer = setTimeout(end, MAX_STAND_IN_MS);
  function end() {
    clearTimeout(timer);
    watcher.disconnect();
    page.remove();
  }
  watcher.observe(room, { childList: true, subtree: true });
  place.append(page);
  // What came in with a movement has stood there already.
  for (const animation of place.getAnimations({ subtree: true })) animation.cancel();
  return end;
}

/** The browser has painted by then. */
function afterFrame(act: () => void): Release {
  const stop = new AbortController();
  const actOnce = () => {
    if (stop.signal.aborted) return;
    stop.abort();
    act();
  };
  requestAnimationFrame(() => setTimeout(actOnce));
  setTimeout(actOnce, MAX_FRAME_MS);
  return () => stop.abort();
}
