import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { dismissToast, presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { signalSigner } from './signal-signer.ts';
import { signerOpenLinks } from './signer-open-links.ts';
import { withSignerNudge } from './signer-with-nudge.ts';
import './signer-toast.tsx';

/** The toasts on the screen. */
const shown = new Map<string, Toast>();
const titles = () => Array.from(shown.values(), ({ title }) => title);
const cancelToast = () => {
  const [{ description } = {}] = shown.values();
  (description as { props: { onCancel(): void } }).props.onCancel();
};

const template = (kind: number) => ({ kind, content: '', tags: [], created_at: 1 });

/** A signer that answers when the test tells it to. */
function patientSigner() {
  const approvals: ((event: NostrEvent) => void)[] = [];
  const signer: Signer = {
    getPublicKey: async () => '',
    signEvent: () => new Promise((resolve) => void approvals.push(resolve)),
  };
  return { signer, approve: () => approvals.shift()?.({} as NostrEvent) };
}

let release = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  release = presentToasts({ show: (toast) => shown.set(toast.id, toast), dismiss: (id) => shown.delete(id) });
});
afterEach(() => {
  vi.runOnlyPendingTimers();
  release();
  shown.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a request pending for over four seconds shows a toast, one at a time for all requests', async () => {
  const { signer, approve } = patientSigner();
  const nudged = withSignerNudge(signer);
  const first = nudged.signEvent(template(0));
  const second = nudged.signEvent(template(7));
  await vi.advanceTimersByTimeAsync(3_900);
  expect(titles()).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect(titles()).toEqual(['Approve profile update']);

  approve();
  await first;
  expect(titles()).toEqual(['Signing approved']);
  await vi.advanceTimersByTimeAsync(7_800);
  expect(titles()).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect(titles()).toEqual(['Approve reaction']);
  approve();
  await second;
});

test('cancelling the toast rejects all pending requests, and each request has a time-out', async () => {
  const { signer } = patientSigner();
  const nudged = withSignerNudge(signer, { remote: true, isConnected: () => false, hardTimeoutMs: 10_000 });
  const requests = [1, 2].map(() => nudged.signEvent(template(1)).catch((error: Error) => error.message));
  await vi.advanceTimersByTimeAsync(4_000);
  expect(titles()).toEqual(['Signer relay unreachable']);
  cancelToast();
  expect(await Promise.all(requests)).toEqual(['Signing cancelled by user', 'Signing cancelled by user']);
  expect(titles()).toEqual([]);

  const late = nudged.signEvent(template(1)).catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await late).toBe('Signer timed out');
});

test('the next request shows a toast again after the user has dismissed one', async () => {
  const { signer, approve } = patientSigner();
  const nudged = withSignerNudge(signer);
  const requests = [nudged.signEvent(template(0))];
  await vi.advanceTimersByTimeAsync(4_000);
  const [{ description, id }] = [...shown.values()] as [Toast];
  dismissToast(id);
  (description as { props: { onGone(): void } }).props.onGone();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(titles()).toEqual([]);

  requests.push(nudged.signEvent(template(7)));
  await vi.advanceTimersByTimeAsync(4_000);
  expect(titles()).toEqual(['Approve profile update']);
  approve();
  approve();
  await Promise.all(requests);
});

test.each([
  ['was slow is not asked again', true, () => new Promise<never>(() => {}), 1],
  ['has refused is not asked again', true, () => Promise.reject(new Error('no')), 1],
  ['is unreachable is asked each time', false, () => new Promise<never>(() => {}), 3],
])('signalSigner shows no toast, and a signer that %s', async (_, isReachable, answer, times) => {
  const signEvent = vi.fn<Signer['signEvent']>(answer);
  const inner: Signer = { getPublicKey: async () => '', signEvent };
  const signer = withSignerNudge(inner, { remote: true, isConnected: () => isReachable });
  for (let signal = 0; signal < 3; signal++) {
    signalSigner({ method: 'bunker', signer })
      .signEvent(template(20_013))
      .catch(() => {});
    await vi.advanceTimersByTimeAsync(30_000);
    expect(titles()).toEqual([]);
  }
  expect(signEvent).toHaveBeenCalledTimes(times);
  expect(signEvent.mock.lastCall?.[1]?.signal?.aborted).toBe(true);
});

const IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)';
test.each([
  ['Mozilla/5.0 (Linux; Android 15)', ['ws://localhost:1'], ['nostrsigner:']],
  [IPHONE, ['ws://localhost:1', 'wss://a.example'], ['aegis://']],
  [IPHONE, ['no address'], ['clave://', 'aegis://']],
  ['Mozilla/5.0 (X11; Linux x86_64)', ['ws://localhost:1'], []],
])('signerOpenLinks for %s with %j returns %j', (userAgent, relays, hrefs) => {
  vi.stubGlobal('navigator', { userAgent, maxTouchPoints: 5 });
  expect(signerOpenLinks(relays).map(({ href }) => href)).toEqual(hrefs);
});
