// Follows the open group live. The general live subscription starts late, and only covers joined groups.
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
  /** The page had all messages up to this time when it was opened. */
  readonly lastVisitSecs: number | undefined;
  readonly onEvents: (events: readonly NostrEvent[]) => void;
  /** Called when the relay has sent its newest page. There may be older messages, on the relay or on the device. */
  readonly onAnswer: (hasOlder: boolean) => void;
  readonly onLost: () => void;
  /** Called when messages are missing between `cursor` (unix seconds) and those that the device had before. */
  readonly onGap: (cursor: number) => void;
}

/** The relay refuses to serve this account. */
const REFUSAL = /^(restricted|auth-required|blocked):/;
const CHANGES_LIMIT = 300;
/** Events that arrive together are rendered together. */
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
  /** No messages are missing up to this time. */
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
      // A short page is the last one: no relay caps `limit` below our page size.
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
  // Events from the relay are stored immediately, so the device is read before the subscription starts.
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

/** The messages that are shown first. There may be gaps between them, because mentions are stored separately. */
async function newestOfDevice(
  eventStore: Promise<EventStore>,
  { groupId, kinds, relayUrl }: Omit<Room, 'queryKey'>,
): Promise<readonly Rumor[]> {
  const filter = { kinds: kinds.messages, '#h': [groupId], limit: kinds.pageSize };
  try {
    return await (await eventStore).query([filter], { relay: relayUrl });
  } catch {
    return []; // If the device stores nothing, there are no gaps either.
  }
}
