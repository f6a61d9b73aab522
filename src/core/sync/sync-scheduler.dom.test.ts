/*
 * Drives the scheduler with a fake clock and jobs that end on command, and checks which topics
 * start, wait or abort. Each test begins with `openPage`, which loads new copies of the modules
 * and starts the scheduler; the IndexedDB data stays, as on a real device. That is why tests use
 * different topic names: a success recorded by one would make the topic fresh in the next. Tests
 * want topics, move time with `pass` and then compare the lists kept by `watchJobs`.
 */
import 'fake-indexeddb/auto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { installPhoneShell } from '../native/scripted-phone-shell.ts';
import type { SyncPause, SyncRun, SyncTopicPolicy } from './types.ts';

type Scheduler = typeof import('./sync-scheduler.ts');

/** Resolves when all earlier requests to the store have been answered. */
async function storeAnswers() {
  // Imported at each call, because after `vi.resetModules` a static import would still hold the
  // store of an earlier page.
  const { kv } = (await import('../store/local-db.ts')).getLocalDb();
  for (let turn = 0; turn < 2; turn++) await kv.get('');
}
/**
 * `pass(0)` leaves the clock alone but lets promise callbacks and queued passes run, so tests need
 * it before they look at the result.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/**
 * `openPage` replaces these, so tests must read them anew after a reload.
 */
let sync: Scheduler;
let boot: typeof import('./boot-settled.ts');
let idle: typeof import('./idle.ts');
let stop = () => {};

/** Loads the page again on the same device. */
async function openPage(morePauses?: readonly SyncPause[]) {
  // Document and window outlive the module reset, so the old scheduler must first remove its
  // listeners from them.
  stop();
  // Topics, policies and the stopped flag are module state. The reset clears them, while recorded
  // successes remain in IndexedDB.
  vi.resetModules();
  sync = await import('./sync-scheduler.ts');
  boot = await import('./boot-settled.ts');
  idle = await import('./idle.ts');
  stop = sync.startSync(morePauses);
  // No pass runs before the stored successes are loaded.
  await storeAnswers();
}

/** A policy whose jobs end when the test says so. Records which ones were started and aborted. */
function watchJobs(prefix: string, policy: Partial<SyncTopicPolicy> = {}) {
  const started: string[] = [];
  const aborted: string[] = [];
  // Holds the latest run of each topic, so `end` and `fail` act on that one.
  const running = new Map<string, { end: () => void; fail: () => void }>();
  const handler = ({ topic, signal }: SyncRun) =>
    new Promise<void>((resolve, reject) => {
      started.push(topic);
      running.set(topic, { end: resolve, fail: () => reject(new Error('no answer')) });
      // An aborted job resolves instead of failing. The scheduler looks at the signal first, so
      // either way it wouldn't count as a failure.
      signal.addEventListener('abort', () => {
        aborted.push(topic);
        resolve();
      });
    });
  // The given policy comes last and overrides these defaults.
  sync.registerSyncTopic(prefix, { minIntervalMs: 5_000, staleAfterMs: 60_000, handler, ...policy });
  const settle = async (topic: string, how: 'end' | 'fail') => {
    running.get(topic)?.[how]();
    // Lets the scheduler record the outcome and start whatever takes the free slot.
    await pass(0);
  };
  return {
    started,
    aborted,
    end: (topic: string) => settle(topic, 'end'),
    fail: (topic: string) => settle(topic, 'fail'),
  };
}

beforeEach(async () => {
  // `performance` is faked too, because rests and retry delays are measured with it.
  // `queueMicrotask` stays real, so passes don't wait for the fake clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'], now: 1_000_000_000 });
  await openPage();
});
afterEach(() => {
  // Must come before the real timers return, because the scheduler's pending timer belongs to the
  // fake ones.
  stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('no topic runs before the first content is rendered or five seconds have passed', async () => {
  const jobs = watchJobs('a');
  sync.wantSyncTopic('a');
  await pass(4_999);
  expect(jobs.started).toEqual([]);
  await pass(1);
  expect(jobs.started).toEqual(['a']);

  // The new page is unsettled again. No time passes here, so only the mark can let "b" start.
  await openPage();
  const next = watchJobs('b');
  sync.wantSyncTopic('b');
  boot.markBootSettled();
  await pass(0);
  expect(next.started).toEqual(['b']);
});

describe('after the first content is rendered', () => {
  beforeEach(() => boot.markBootSettled());

  test('three visible topics and one other topic run concurrently', async () => {
    const jobs = watchJobs('t');
    for (const name of ['t1', 't2', 't3', 't4', 't5']) sync.wantSyncTopic(name);
    sync.wantSyncTopic('t6', 'prefetch');
    sync.wantSyncTopic('t7', 'background');
    await pass(0);
    // The fourth slot goes to the background topic, although the prefetch was wanted earlier.
    expect(jobs.started).toEqual(['t1', 't2', 't3', 't7']);
    expect(sync.getSyncTopicState('t4')).toEqual({ status: 'pending' });
    await jobs.end('t2');
    await jobs.end('t7');
    expect(jobs.started.slice(4)).toEqual(['t4', 't6']);
    // A running topic that becomes visible frees its slot for the next prefetch.
    sync.wantSyncTopic('t6');
    // Now t1, t3, t4 and t6 run as visible, so t5 must still wait, but the slot for other topics
    // is free.
    sync.wantSyncTopic('t8', 'prefetch');
    await pass(0);
    expect(jobs.started.slice(6)).toEqual(['t8']);
  });

  test('a synced topic does not run again until it is stale, even after a reload', async () => {
    const jobs = watchJobs('fresh');
    const release = sync.wantSyncTopic('fresh');
    await pass(0);
    await jobs.end('fresh');
    const state = { status: 'settled', lastSyncedAt: Date.now() };
    release();
    // Without this wait the reload could come before the success is stored.
    await storeAnswers();

    await openPage();
    boot.markBootSettled();
    const reloaded = watchJobs('fresh');
    sync.wantSyncTopic('fresh');
    await pass(0);
    // The job hasn't run on this page. The pass turns "pending" into "settled" because of the
    // stored time.
    expect(sync.getSyncTopicState('fresh')).toEqual(state);
    await pass(59_999);
    expect(reloaded.started).toEqual([]);
    await pass(1);
    expect(reloaded.started).toEqual(['fresh']);
    await reloaded.end('fresh');

    // A forced topic runs again, but only after the minimal interval.
    sync.forceSyncTopic('fresh');
    // Forcing skips the 60 s of freshness, but not the 5 s of rest after a success.
    await pass(4_999);
    expect(reloaded.started).toHaveLength(1);
    await pass(1);
    expect(reloaded.started).toHaveLength(2);
  });

  test('a sync that a fast clock dated in the future does not delay the next one', async () => {
    const jobs = watchJobs('ahead');
    vi.setSystemTime(Date.now() + 86_400_000);
    const release = sync.wantSyncTopic('ahead');
    await pass(0);
    await jobs.end('ahead');
    release();
    await storeAnswers();
    vi.setSystemTime(1_000_000_000);

    await openPage();
    boot.markBootSettled();
    const corrected = watchJobs('ahead');
    sync.wantSyncTopic('ahead');
    await pass(0);
    // If the future date counted, the topic would stay fresh for a day and a minute.
    expect(corrected.started).toEqual(['ahead']);
  });

  test('each failure doubles the retry delay up to five minutes, and a success resets it', async () => {
    // With no time of freshness, only the retry delay holds the topic back.
    const jobs = watchJobs('f', { staleAfterMs: 0 });
    sync.wantSyncTopic('f');
    const pausesSecs: number[] = [];
    await pass(0);
    for (let failures = 1; failures <= 10; failures++) {
      await jobs.fail('f');
      const failedMs = Date.now();
      expect(sync.getSyncTopicState('f').status).toBe('error');
      // One start precedes each failure, so the count exceeds `failures` as soon as the retry
      // begins.
      while (jobs.started.length === failures) await pass(1_000);
      pausesSecs.push((Date.now() - failedMs) / 1000);
    }
    // The delay is 1 s times 2 to the power of the failures: 2 s after the first, 256 s after the
    // eighth. The ninth would give 512 s and is capped at 300 s.
    expect(pausesSecs).toEqual([2, 4, 8, 16, 32, 64, 128, 256, 300, 300]);
    await jobs.end('f');
    await pass(5_000);
    await jobs.fail('f');
    await pass(2_000);
    // Eleven starts in the loop, one 5 s after the success, and one just 2 s after the new
    // failure.
    expect(jobs.started).toHaveLength(13);
  });

  test('a topic that is no longer wanted is aborted, and does not count as failed', async () => {
    const jobs = watchJobs('u');
    const releases = [sync.wantSyncTopic('u'), sync.wantSyncTopic('u', 'prefetch')];
    const heard = vi.fn<() => void>();
    sync.subscribeSyncTopic('u', heard);
    await pass(0);
    releases[0]!();
    // Releasing the same want twice must not use up the other one.
    releases[0]!();
    expect(jobs.aborted).toEqual([]);
    releases[1]!();
    await pass(0);
    expect(jobs.aborted).toEqual(['u']);
    expect(sync.getSyncTopicState('u')).toEqual({ status: 'idle' });
    // The listener came after the change to "pending", so it hears only the return to "idle".
    expect(heard).toHaveBeenCalledTimes(1);
    sync.wantSyncTopic('u');
    await pass(0);
    expect(jobs.started).toEqual(['u', 'u']);
  });

  test('a duty cycle pauses all topics of a policy between runs', async () => {
    const jobs = watchJobs('d:', { dutyCycle: 0.2, minIntervalMs: 0, staleAfterMs: 0 });
    sync.wantSyncTopic('d:1', 'prefetch');
    sync.wantSyncTopic('d:2', 'prefetch');
    await pass(2_000);
    await jobs.end('d:1');
    // A run of 2 s at a share of 0.2 requires a rest of 2 s × (1 / 0.2 − 1) = 8 s, which also
    // holds back d:2.
    await pass(7_999);
    expect(jobs.started).toEqual(['d:1']);
    await pass(1);
    expect(jobs.started).toHaveLength(2);
  });

  test('the policy with the longest matching prefix applies, even if it is registered later', async () => {
    const short = watchJobs('p:');
    sync.wantSyncTopic('p:old:1');
    sync.wantSyncTopic('q:1');
    // Still in time, because the pass queued by `wantSyncTopic` runs only after the present code
    // has finished.
    const long = watchJobs('p:old:');
    await pass(0);
    expect([short.started, long.started]).toEqual([[], ['p:old:1']]);
    expect(sync.getSyncTopicState('q:1')).toEqual({ status: 'idle' });
    const late = watchJobs('q:');
    await pass(0);
    expect(late.started).toEqual(['q:1']);
  });

  test('a topic with unmeteredOnly runs only on an unmetered connection', async () => {
    const connection = Object.assign(new EventTarget(), { type: 'cellular', saveData: false });
    const connect = (type: string) => {
      connection.type = type;
      connection.dispatchEvent(new Event('change'));
      return pass(0);
    };
    Object.defineProperty(navigator, 'connection', { configurable: true, value: connection });
    // The connection must be in place before `startSync` listens for its changes.
    await openPage();
    boot.markBootSettled();
    const jobs = watchJobs('m', { unmeteredOnly: true });
    const others = watchJobs('n');
    sync.wantSyncTopic('m');
    sync.wantSyncTopic('n');
    await pass(0);
    expect([jobs.started, others.started]).toEqual([[], ['n']]);
    await connect('wifi');
    await connect('cellular');
    expect([jobs.started, jobs.aborted, others.aborted]).toEqual([['m'], ['m'], []]);
    await connect('wifi');
    // An interrupted run is forced and gets no rest, so it starts again at once.
    expect(jobs.started).toEqual(['m', 'm']);
    // Restoring mocks and globals in `afterEach` doesn't undo `defineProperty`.
    Reflect.deleteProperty(navigator, 'connection');
  });

  test('a hidden page starts no topics, but finishes running ones', async () => {
    const jobs = watchJobs('h');
    sync.wantSyncTopic('h1');
    await pass(0);
    const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
    sync.wantSyncTopic('h2');
    await pass(0);
    expect([jobs.started, jobs.aborted]).toEqual([['h1'], []]);
    visibility.mockReturnValue('visible');
    // The mock changes only the value. The scheduler wakes on the event.
    document.dispatchEvent(new Event('visibilitychange'));
    await pass(0);
    expect(jobs.started).toEqual(['h1', 'h2']);
  });

  test('a pause aborts running topics, and they start again afterwards', async () => {
    let isResting = false;
    let change = () => {};
    // Hands the scheduler's listener to the test, which calls it as `change`.
    await openPage([{ isActive: () => isResting, onChange: (listener) => ((change = listener), () => {}) }]);
    boot.markBootSettled();
    const jobs = watchJobs('r');
    sync.wantSyncTopic('r');
    await pass(0);
    for (const resting of [true, false]) {
      isResting = resting;
      change();
      await pass(0);
      expect([jobs.started.length, jobs.aborted.length]).toEqual([resting ? 1 : 2, 1]);
    }
  });

  test('no topic runs after stopSync', async () => {
    const jobs = watchJobs('s');
    sync.wantSyncTopic('s');
    await pass(0);
    sync.stopSync();
    await pass(100_000);
    // Wanting a new topic must not revive the scheduler: the stop lasts as long as the page.
    sync.wantSyncTopic('s2');
    await pass(100_000);
    expect([jobs.started, jobs.aborted, sync.isSyncStopped()]).toEqual([['s'], ['s'], true]);
  });
});

describe('the phone app in the background', () => {
  // The last value of each row is whether the app is idle after 15 s.
  test.each<[string, () => void, boolean]>([
    ['becomes idle after 15 seconds', () => {}, true],
    ['stays awake if idling is disabled', () => idle.setIdleEnabled(false), false],
    ['stays awake during a call', () => void idle.holdAwake(), false],
    [
      'stays awake while audio is playing',
      () => {
        const audio = document.createElement('audio');
        // Own properties hide the element's getters, so it seems to play without any media.
        Object.defineProperties(audio, { paused: { value: false }, ended: { value: false } });
        document.body.append(audio);
      },
      false,
    ],
  ])('%s', async (_, prepare, rests) => {
    // Installed before `openPage`, so that the page loads inside the shell.
    const shell = installPhoneShell('android', { App: {} });
    const show = (isActive: boolean) => shell.emit('App', 'appStateChange', { isActive });
    await openPage();
    idle.setIdleEnabled(true);
    prepare();
    show(false);
    await pass(14_999);
    expect(idle.isIdle()).toBe(false);
    await pass(1);
    expect(idle.isIdle()).toBe(rests);
    show(true);
    expect(idle.isIdle()).toBe(false);
    // Removes the audio element, which would keep later cases awake.
    document.body.replaceChildren();
    shell.remove();
  });
});
