import type { BoundedMap } from '#src/core/bounded-map.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { takeOverWays } from '#src/shell/routes/router.tsx';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import { copyScreen, isDrawn, isStillTrue, type KeptScreen } from './kept-screen.ts';

/** Fallback, because background pages get no animation frames. */
const MAX_FRAME_MS = 100;
/** Fallback for rooms that end up different from the copy. */
const MAX_STAND_IN_MS = 2_000;

interface Stage {
  readonly communityId: string;
  /** The element that contains the community's channels. */
  readonly room: HTMLElement;
  /** The element that covers the room. */
  readonly place: Element;
  /** By channel id. */
  readonly screens: BoundedMap<string, KeptScreen>;
}

export interface ScreenStage {
  /** Copies the visible part of the channel at this address. Call it just before the channel is left. */
  readonly keepScreen: (address: string) => void;
  readonly close: Release;
}

/**
 * Intercepts navigation until closed: if there is a copy of the target channel, it is shown in the next frame, and the
 * navigation follows.
 */
export function showScreensFirst({ communityId, place, room, screens }: Stage): ScreenStage {
  let stay: Release = () => {};
  let endStandIn: Release = () => {};
  let isLeading = false;
  const release = takeOverWays(({ from, to }, go) => {
    // The intercepted navigation itself passes through here again.
    if (isLeading) return go();
    const lead = () => {
      isLeading = true;
      go();
      isLeading = false;
    };
    stay(); // The user navigated again before the frame.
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
      // The user left before the channel was rendered, so the previous copy is still valid.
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

/** `undefined` for messages, threads and panes. */
export function channelAt(path: string, communityId: string): string | undefined {
  const route = parseRoutePath(path);
  if (route?.kind !== 'tavrine' || route.communityId !== communityId) return undefined;
  return route.pane || route.messageId || route.threadRoot ? undefined : route.channelId;
}

/** Shows the copy until the room contains the same messages. */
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
  // Elements that were animated when they appeared must not be animated again.
  for (const animation of place.getAnimations({ subtree: true })) animation.cancel();
  return end;
}

/** Runs after the browser has painted. */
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
