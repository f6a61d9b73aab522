// Jobs that keep something up to date, each identified by a topic. Screens say which topics they want and how urgently;
// the scheduler decides when each job runs, how many run concurrently, and when none may run.
//
// Pauses are measured with `performance.now()`, which can't be set back. Times that outlive the page use the device
// clock.
import { reasonOf } from '../reason-of.ts';
import { deviceMs } from '../clock.ts';
import type { Release } from '../contracts/release.ts';
import { syncLog } from '../debug/sync-log.ts';
import { SYNC_FRESH_PREFIX } from '../names/kv-prefixes.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import { Listeners } from '../listeners.ts';
import { isBootSettled, limitBootTime, onBootSettled } from './boot-settled.ts';
import { isIdle, onIdleChange, watchIdle } from './idle.ts';
import { isMeteredConnection, onConnectionChange } from './metered-connection.ts';
import { highestPriority, planSyncPass, type SyncCandidate } from './plan-sync-pass.ts';
import type { SyncPause, SyncPriority, SyncTopicPolicy, SyncTopicState } from './types.ts';

interface Policy extends SyncTopicPolicy {
  /** Until then, all topics of the policy must wait. */
  restsUntilMs: number;
}

interface Run {
  readonly policy: Policy;
  readonly controller: AbortController;
  readonly startedMs: number;
  priority: SyncPriority;
}

interface Topic {
  readonly name: string;
  readonly wants: Set<{ readonly priority: SyncPriority }>;
  readonly listeners: Listeners;
  state: SyncTopicState;
  restsUntilMs: number;
  failures: number;
  isForced: boolean;
  run?: Run;
}

const BACKOFF_BASE_MS = 1_000;
const MAX_BACKOFF_MS = 300_000;
const MIN_TIMER_MS = 50;
const IDLE_STATE: SyncTopicState = { status: 'idle' };

const policies = new Map<string, Policy>();
const topics = new Map<string, Topic>();
/** When each topic last succeeded, including earlier visits. */
const freshness = new KvPrefixMap<number>({ prefix: SYNC_FRESH_PREFIX });

/** Empty until the scheduler is started. */
let pauses: readonly SyncPause[] = [];
let isStopped = false;
let isPassQueued = false;
let timer: { readonly id: ReturnType<typeof setTimeout>; readonly endsMs: number } | undefined;

/** `morePauses` are conditions known only to higher folders, such as a window that is minimised to the tray. */
export function startSync(morePauses: readonly SyncPause[] = []): Release {
  pauses = [{ isActive: isIdle, onChange: onIdleChange }, ...morePauses];
  const releases = [
    watchIdle(),
    limitBootTime(),
    onBootSettled(wake),
    freshness.subscribe(noteFreshness),
    ...pauses.map(({ isActive, onChange }) => onChange(() => (isActive() ? interruptRuns() : wake()))),
    onConnectionChange(() => {
      if (isMeteredConnection()) interruptRuns(({ unmeteredOnly }) => unmeteredOnly === true);
      wake();
    }),
    listenTo(globalThis.document, 'visibilitychange'),
    listenTo(globalThis.window, 'focus'),
    listenTo(globalThis.window, 'online'),
  ];
  void freshness.ready().then(wake);
  return () => {
    for (const release of releases.splice(0)) release();
    pauses = [];
    clearTimer();
    interruptRuns();
  };
}

/** Ends all runs for the rest of the page's lifetime, because the account logs out or is switched. */
export function stopSync(): void {
  isStopped = true;
  clearTimer();
  interruptRuns();
}

export const isSyncStopped = (): boolean => isStopped;

/** A topic gets the policy with the longest matching prefix. Topics without a policy don't run. */
export function registerSyncTopic(prefix: string, policy: SyncTopicPolicy): void {
  policies.set(prefix, { ...policy, restsUntilMs: policies.get(prefix)?.restsUntilMs ?? 0 });
  wake();
}

/** Keeps a topic up to date until released. With `force` it also runs if it is fresh. */
export function wantSyncTopic(
  name: string,
  priority: SyncPriority = 'visible',
  { force = false }: { readonly force?: boolean } = {},
): Release {
  const topic = topicOf(name);
  const want = { priority };
  topic.wants.add(want);
  if (force) topic.isForced = true;
  if (topic.run) topic.run.priority = highestPriority([topic.run.priority, priority]);
  if (topic.state.status === 'idle' && policyOf(name)) setStatus(topic, 'pending');
  wake();
  return () => {
    if (!topic.wants.delete(want) || topic.wants.size > 0) return;
    topic.isForced = false;
    if (topic.run) topic.run.controller.abort();
    else if (topic.state.status === 'pending') setStatus(topic, restingStatus(name));
    wake();
  };
}

export function forceSyncTopic(name: string): void {
  const topic = topics.get(name);
  if (!topic) return;
  topic.isForced = true;
  wake();
}

/** Like `forceSyncTopic`, but doesn't wait for a run in progress, because that does something outdated. */
export function restartSyncTopic(name: string): void {
  forceSyncTopic(name);
  topics.get(name)?.run?.controller.abort();
}

export const getSyncTopicState = (name: string): SyncTopicState => topics.get(name)?.state ?? IDLE_STATE;

export const subscribeSyncTopic = (name: string, listener: () => void): Release =>
  topicOf(name).listeners.subscribe(listener);

function topicOf(name: string): Topic {
  let topic = topics.get(name);
  if (!topic) {
    const state = stateOf(name, 'idle');
    topic = {
      name,
      wants: new Set(),
      listeners: new Listeners(),
      state,
      restsUntilMs: 0,
      failures: 0,
      isForced: false,
    };
    topics.set(name, topic);
  }
  return topic;
}

function policyOf(name: string): Policy | undefined {
  let longest = '';
  for (const prefix of policies.keys()) {
    if (name.startsWith(prefix) && prefix.length >= longest.length) longest = prefix;
  }
  return policies.get(longest);
}

/**
 * A success in the future was recorded before the clock was set back. It would keep the topic from running until then.
 */
function lastSuccessMs(name: string): number | undefined {
  const ms = freshness.get(name);
  return ms !== undefined && ms <= deviceMs() ? ms : undefined;
}

const restingStatus = (name: string) => (lastSuccessMs(name) === undefined ? 'idle' : 'settled');

function stateOf(name: string, status: SyncTopicState['status']): SyncTopicState {
  const lastSyncedAt = lastSuccessMs(name);
  return lastSyncedAt === undefined ? { status } : { status, lastSyncedAt };
}

function setStatus(topic: Topic, status: SyncTopicState['status']): void {
  const next = stateOf(topic.name, status);
  if (next.status === topic.state.status && next.lastSyncedAt === topic.state.lastSyncedAt) return;
  topic.state = next;
  topic.listeners.notify();
}

function noteFreshness(): void {
  for (const topic of topics.values()) setStatus(topic, topic.state.status);
  wake();
}

/** Several calls at the same moment cause only one pass. */
function wake(): void {
  if (isPassQueued) return;
  isPassQueued = true;
  queueMicrotask(() => {
    isPassQueued = false;
    if (!isPaused()) runPass();
  });
}

const isPaused = (): boolean =>
  isStopped ||
  pauses.length === 0 ||
  !isBootSettled() ||
  !freshness.warmed ||
  globalThis.document?.visibilityState === 'hidden' ||
  pauses.some(({ isActive }) => isActive());

function runPass(): void {
  const running = [...topics.values()].flatMap(({ run }) => run?.priority ?? []);
  const isMetered = isMeteredConnection();
  const wanted = [...topics.values()].filter((topic) => !topic.run && topic.wants.size > 0);
  const plan = planSyncPass(
    wanted.flatMap((topic) => candidateOf(topic, isMetered)),
    running,
  );
  for (const name of plan.later) {
    const { state } = topicOf(name);
    if ((state.status === 'idle' || state.status === 'pending') && state.lastSyncedAt !== undefined) {
      setStatus(topicOf(name), 'settled');
    }
  }
  for (const name of plan.queue) setStatus(topicOf(name), 'pending');
  for (const name of plan.start) startRun(topicOf(name));
  if (plan.nextInMs !== undefined) setTimer(plan.nextInMs);
}

function candidateOf(topic: Topic, isMetered: boolean): SyncCandidate[] {
  const policy = policyOf(topic.name);
  if (!policy || (policy.unmeteredOnly && isMetered)) return [];
  return [
    {
      topic: topic.name,
      priority: wantedPriority(topic),
      restMs: Math.max(topic.restsUntilMs, policy.restsUntilMs) - performance.now(),
      isForced: topic.isForced,
      freshMs: (lastSuccessMs(topic.name) ?? 0) + policy.staleAfterMs - deviceMs(),
    },
  ];
}

const wantedPriority = ({ wants }: Topic): SyncPriority => highestPriority([...wants].map(({ priority }) => priority));

function startRun(topic: Topic): void {
  const policy = policyOf(topic.name);
  if (!policy) return;
  const controller = new AbortController();
  const run: Run = { policy, controller, startedMs: performance.now(), priority: wantedPriority(topic) };
  topic.run = run;
  topic.isForced = false;
  setStatus(topic, 'pending');
  void (async () => {
    try {
      await policy.handler({ topic: topic.name, signal: controller.signal });
      finishRun(topic, run);
    } catch (error) {
      finishRun(topic, run, { error });
    }
  })();
}

function finishRun(topic: Topic, { policy, controller, startedMs }: Run, failure?: { readonly error: unknown }): void {
  const nowMs = performance.now();
  if (policy.dutyCycle) {
    const restMs = (nowMs - startedMs) * (1 / policy.dutyCycle - 1);
    policy.restsUntilMs = Math.max(policy.restsUntilMs, nowMs + restMs);
  }
  topic.run = undefined;
  if (controller.signal.aborted) {
    setStatus(topic, restingStatus(topic.name));
  } else if (failure) {
    topic.failures++;
    topic.restsUntilMs = nowMs + Math.min(BACKOFF_BASE_MS * 2 ** topic.failures, MAX_BACKOFF_MS);
    logFailure(topic, failure.error);
    setStatus(topic, 'error');
  } else {
    topic.failures = 0;
    topic.restsUntilMs = nowMs + policy.minIntervalMs;
    freshness.set(topic.name, deviceMs());
    setStatus(topic, 'settled');
  }
  wake();
}

function logFailure({ name, failures }: Topic, error: unknown): void {
  const message = reasonOf(error);
  syncLog('sync', `topic ${name} failed (attempt ${failures}): ${message}`, { error });
}

/** Interrupted topics run again as soon as that is allowed. */
function interruptRuns(isMeant: (policy: SyncTopicPolicy) => boolean = () => true): void {
  for (const topic of topics.values()) {
    if (!topic.run || !isMeant(topic.run.policy)) continue;
    topic.isForced = true;
    topic.run.controller.abort();
  }
}

function setTimer(ms: number): void {
  const delayMs = Math.max(MIN_TIMER_MS, ms);
  const endsMs = performance.now() + delayMs;
  if (timer && timer.endsMs <= endsMs) return;
  clearTimer();
  const onTime = () => {
    timer = undefined;
    wake();
  };
  timer = { endsMs, id: setTimeout(onTime, delayMs) };
}

function clearTimer(): void {
  clearTimeout(timer?.id);
  timer = undefined;
}

function listenTo(target: EventTarget | undefined, type: string): Release {
  target?.addEventListener(type, wake);
  return () => target?.removeEventListener(type, wake);
}
