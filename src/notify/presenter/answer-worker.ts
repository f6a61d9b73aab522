// Answers the service worker, which asks before it notifies: an open page may already have done so, or may know that
// the user doesn't want it.
//
// | Message from the worker          | Answer of the page                                                      |
// | -------------------------------- | ----------------------------------------------------------------------- |
// | "sarvik-push-open"               | the outcome for an event passed to the page, within 4 s                 |
// | "sarvik-push-presentation-query" | the outcome for an event that the page received itself, within 0.2 s    |
// | "sarvik-push-worker-claim"       | "worker" if the worker may show the event, otherwise the page's outcome |
//
// Outcomes are "presented", "suppressed", "presenting" while in progress, and "unhandled" if the page doesn't know the
// event.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isRecord } from '#src/core/shapes.ts';
import { routePushedEvent } from '#src/core/wire/handed-over-events.ts';
import { wasWrapRouted } from '#src/core/wire/notify-candidates.ts';
import { ANY_ROOM, type NotificationOutcomes, type Outcome } from './outcomes.ts';

const OPEN_WAIT_MS = 4_000;
const OPEN_PAUSE_MS = 50;
const SHORT_PAUSE_MS = 25;
const QUERY_TRIES = 8;
const CLAIM_TRIES = 12;

interface Answer {
  readonly roomKey: string;
  readonly outcome: Outcome | 'unhandled' | 'worker';
}

export interface AskedPage {
  readonly outcomes: NotificationOutcomes;
  /** Wraps passed on by the worker. The page may notify about them even while it isn't in use. */
  readonly handedOver: Set<string>;
  /** Wraps that have resulted in a notification candidate. */
  readonly seenWraps: ReadonlySet<string>;
}

type Request = Readonly<Record<string, unknown>>;
type Handler = (page: AskedPage, eventId: string, roomKey: string, request: Request) => Promise<Answer>;

const HANDLERS = new Map<unknown, Handler>([
  ['sarvik-push-open', openPushed],
  ['sarvik-push-presentation-query', answerOutcome],
  ['sarvik-push-worker-claim', takeClaim],
]);

/** Requests that are still waiting when it is released get no answer. */
export function answerWorker(page: AskedPage): Release {
  const container = navigator.serviceWorker as ServiceWorkerContainer | undefined;
  if (!container) return () => {};
  let isEnded = false;
  const onMessage = async ({ data, ports: [reply] }: MessageEvent<unknown>) => {
    const request = isRecord(data) ? data : {};
    const { eventId, roomKey, type } = request;
    const handle = HANDLERS.get(type);
    if (!handle || !reply || typeof eventId !== 'string' || !eventId) return;
    const answer = await handle(page, eventId, typeof roomKey === 'string' ? roomKey : '', request);
    if (!isEnded) reply.postMessage({ eventId, ...answer });
  };
  const listener = (event: MessageEvent<unknown>) => void onMessage(event);
  container.addEventListener('message', listener);
  return () => {
    isEnded = true;
    container.removeEventListener('message', listener);
  };
}

async function openPushed(page: AskedPage, eventId: string, _: string, { event }: Request): Promise<Answer> {
  const endMs = steadyMs() + OPEN_WAIT_MS;
  page.handedOver.add(eventId);
  if (isRecord(event) && event.id === eventId) void routePushedEvent(event);
  while (true) {
    const found = page.outcomes.find(eventId);
    if (found && found.outcome !== 'presenting') return found;
    // The page has opened the wrap, and there was nothing in it to notify about.
    if (!found && !page.seenWraps.has(eventId) && wasWrapRouted(eventId)) {
      return { roomKey: ANY_ROOM, outcome: 'suppressed' };
    }
    if (steadyMs() >= endMs) return found ?? { roomKey: '', outcome: 'unhandled' };
    await sleep(OPEN_PAUSE_MS);
  }
}

async function answerOutcome({ outcomes }: AskedPage, eventId: string, roomKey: string): Promise<Answer> {
  for (let tries = 0; tries < QUERY_TRIES; tries++) {
    const found = outcomes.find(eventId, roomKey);
    if (found && found.outcome !== 'presenting') return found;
    await sleep(SHORT_PAUSE_MS);
  }
  return outcomes.find(eventId, roomKey) ?? { roomKey, outcome: 'unhandled' };
}

async function takeClaim({ outcomes }: AskedPage, eventId: string, roomKey: string): Promise<Answer> {
  const isPresenting = () => outcomes.find(eventId, roomKey)?.outcome === 'presenting';
  for (let tries = 0; tries < CLAIM_TRIES && isPresenting(); tries++) await sleep(SHORT_PAUSE_MS);
  const found = outcomes.find(eventId, roomKey);
  if (found) return found;
  outcomes.claim(eventId, roomKey);
  return { roomKey, outcome: 'worker' };
}
