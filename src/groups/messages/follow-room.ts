// What happens in the group that is open, as it happens. The live subscription starts late, and knows joined groups only.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { startLate } from '#src/core/start-late.ts';
import { type Listening, listenToRelay } from './listen-to-relay.ts';
import { nextPageCursor } from './merge-events.ts';
import { LOOK_BACK_SECS } from './new-messages.ts';
import { ABOUT_KINDS } from './room-kinds.ts';
import { oldestDate, type Room } from './room-events.ts';

interface RoomNews {
  /** The page had everything until then when it was opened. */
  readonly lastVisitSecs: number | undefined;
  readonly onEvents: (events: readonly NostrEvent[]) => void;
  /** The relay has sent its newest page. There may be more before it, there or on the device. */
  readonly onAnswer: (hasOlder: boolean) => void;
  readonly onLost: () => void;
  /** Messages are missing that are older than this second, and newer than what the device had before. */
  readonly onGap: (cursor: number) => void;
}

/** The relay has nothing to say to this account. */
const REFUSAL = /^(restricted|auth-required|blocked):/;
const CHANGES_LIMIT = 300;
/** Several at once are drawn at once. */
const GATHER_MS = 30;
const BRIDGE_PAGE = 200;
const BRIDGE_PAGES = 5;
const TIMEOUT_MS = 8_000;

export function followRoom(
  { eventStore, nostr }: { readonly nostr: RelayPool; readonly eventStore: Promise<EventStore> },
  room: Omit<Room, 'queryKey'>,
  news: RoomNews,
): Release {
  const { groupId, kinds, relayUrl } = room;
  const end = new AbortController();
  /** Until then nothing is missing. */
  let knownUntil = news.lastVisitSecs;
  let pageDates: number[] = [];
  let hasStoredPage = false;
  let isFirstAnswer = true;
  let isRefused = false;
  let gathered: NostrEvent[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const handOn = () => {
    clearTimeout(timer);
    timer = undefined;
    const events = gathered;
    gathered = [];
    if (events.length > 0) news.onEvents(events);
  };

  const bridge = async (since: number, from: number) => {
    let until = from;
    for (let pages = 0; pages < BRIDGE_PAGES; pages++) {
      const filter = { kinds: kinds.messages, '#h': [groupId], since, until, limit: BRIDGE_PAGE };
      const page = await nostr.relay(relayUrl).query([filter], { signal: end.signal, timeoutMs: TIMEOUT_MS });
      news.onEvents(page);
      // No relay gives fewer at a time than a page has.
      if (page.length < kinds.pageSize) return;
      until = nextPageCursor(page, until);
    }
    news.onGap(until);
  };
  const noteAnswer = () => {
    handOn();
    const isFull = pageDates.length >= kinds.pageSize;
    const oldest = Math.min(...pageDates);
    if (isFull && knownUntil !== undefined && oldest > knownUntil) {
      bridge(knownUntil, oldest).catch(() => end.signal.aborted || news.onGap(oldest));
    }
    knownUntil = nowSeconds();
    if (isFirstAnswer) news.onAnswer(isFull || hasStoredPage);
    isFirstAnswer = false;
    pageDates = [];
  };

  const listening: Listening = {
    isKept: true,
    timeoutMs: TIMEOUT_MS,
    filters: () => {
      isFirstAnswer = true;
      pageDates = [];
      return [
        { kinds: kinds.messages, '#h': [groupId], limit: kinds.pageSize },
        { kinds: kinds.changes, '#h': [groupId], limit: CHANGES_LIMIT },
        { kinds: ABOUT_KINDS, '#h': [groupId], since: nowSeconds() - LOOK_BACK_SECS },
      ];
    },
    onMessage([type, , content]) {
      if (type === 'EOSE') noteAnswer();
      isRefused = type === 'CLOSED' && REFUSAL.test(content);
      if (type !== 'EVENT') return;
      const event = content;
      gathered.push(event);
      timer ??= setTimeout(handOn, GATHER_MS);
      if (kinds.messages.includes(event.kind)) pageDates.push(event.created_at);
    },
    onLost: () => (isRefused ? news.onAnswer(hasStoredPage) : news.onLost()),
  };
  // What the relay sends is stored at once, so the device is asked before.
  const start = newestOfDevice(eventStore, room).then((stored) => () => {
    knownUntil ??= oldestDate(stored);
    hasStoredPage = stored.length >= kinds.pageSize;
    return listenToRelay(nostr, relayUrl, listening);
  });
  const stopListening = startLate(start);
  return () => {
    handOn();
    stopListening();
    end.abort();
  };
}

/** The messages that show first. The device can have some without others, such as those that name its person. */
async function newestOfDevice(
  eventStore: Promise<EventStore>,
  { groupId, kinds, relayUrl }: Omit<Room, 'queryKey'>,
): Promise<readonly Rumor[]> {
  const filter = { kinds: kinds.messages, '#h': [groupId], limit: kinds.pageSize };
  try {
    return await (await eventStore).query([filter], { relay: relayUrl });
  } catch {
    return []; // A device that keeps nothing has no gaps either.
  }
}
