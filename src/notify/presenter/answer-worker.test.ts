import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { markWrapsRouted } from '#src/core/wire/notify-candidates.ts';
import { answerWorker, type AskedPage } from './answer-worker.ts';
import { NotificationOutcomes } from './outcomes.ts';

const ROOM = 't2:antennas';
const MESSAGE = { eventId: 'message', wrapId: 'wrap' };

let container: EventTarget;
let page: AskedPage;
let release: () => void;
beforeEach(() => {
  vi.useFakeTimers();
  container = new EventTarget();
  vi.stubGlobal('navigator', { serviceWorker: container });
  page = { outcomes: new NotificationOutcomes(), handedOver: new Set(), seenWraps: new Set() };
  release = answerWorker(page);
});
afterEach(() => {
  release();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Returns what the worker receives. */
function ask(data: object): unknown[] {
  const answers: unknown[] = [];
  const ports = [{ postMessage: (answer: unknown) => answers.push(answer) }];
  container.dispatchEvent(Object.assign(new Event('message'), { data, ports }));
  return answers;
}

test('the page reports a pushed event as presented once it has shown the notification', async () => {
  const answers = ask({ type: 'sarvik-push-open', eventId: 'wrap' });
  page.outcomes.record(MESSAGE, ROOM, 'presenting');
  await vi.advanceTimersByTimeAsync(200);
  expect(answers).toEqual([]);
  page.outcomes.record(MESSAGE, ROOM, 'presented');
  await vi.advanceTimersByTimeAsync(50);
  expect(answers).toEqual([{ eventId: 'wrap', roomKey: ROOM, outcome: 'presented' }]);
  expect(page.handedOver).toEqual(new Set(['wrap']));
});

test('a pushed event without anything to show is reported as suppressed, an unknown one as unhandled', async () => {
  markWrapsRouted(['own']);
  const own = ask({ type: 'sarvik-push-open', eventId: 'own' });
  const unknown = ask({ type: 'sarvik-push-open', eventId: 'unknown' });
  await vi.advanceTimersByTimeAsync(3_900);
  expect(own).toEqual([{ eventId: 'own', roomKey: '*', outcome: 'suppressed' }]);
  expect(unknown).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect(unknown).toEqual([{ eventId: 'unknown', roomKey: '', outcome: 'unhandled' }]);
});

test('a presentation query waits shortly for a notification in progress', async () => {
  page.outcomes.record(MESSAGE, ROOM, 'presenting');
  const answers = ask({ type: 'sarvik-push-presentation-query', eventId: 'message', roomKey: ROOM });
  const elsewhere = ask({ type: 'sarvik-push-presentation-query', eventId: 'message', roomKey: 't2:other' });
  await vi.advanceTimersByTimeAsync(200);
  expect(answers).toEqual([{ eventId: 'message', roomKey: ROOM, outcome: 'presenting' }]);
  expect(elsewhere).toEqual([{ eventId: 'message', roomKey: 't2:other', outcome: 'unhandled' }]);
});

test('the worker can claim an event unless the page has already presented it', async () => {
  const claimed = ask({ type: 'sarvik-push-worker-claim', eventId: 'wrap', roomKey: '' });
  await vi.advanceTimersByTimeAsync(0);
  expect(claimed).toEqual([{ eventId: 'wrap', roomKey: '', outcome: 'worker' }]);
  expect(page.outcomes.isClaimed(MESSAGE, ROOM)).toBe(true);
  expect(page.outcomes.isClaimed({ eventId: 'other' }, ROOM)).toBe(false);

  page.outcomes.record({ eventId: 'shown' }, ROOM, 'presented');
  page.outcomes.record({ eventId: 'shown' }, ROOM, 'suppressed');
  const late = ask({ type: 'sarvik-push-worker-claim', eventId: 'shown', roomKey: ROOM });
  await vi.advanceTimersByTimeAsync(0);
  expect(late).toEqual([{ eventId: 'shown', roomKey: ROOM, outcome: 'presented' }]);
});
