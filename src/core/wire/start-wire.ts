// The live subscription: one request per relay for everything that features want to receive immediately.
import { steadyMs } from '../clock.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import type { EventStore } from '../contracts/store.ts';
import { perfMark } from '../debug/performance-timeline.ts';
import { registerExitReset } from '../exit-resets.ts';
import { isRelayCoolingDown, onRelayCooldownChange } from '../relay/relay-cooldown.ts';
import { onAnswersRefuted } from '../relay/relay-logins.ts';
import { onRelaySocketOpen } from '../relay/relay-pool.ts';
import { isIdle, onIdleChange } from '../sync/idle.ts';
import { watchHandedOverEvents } from './handed-over-events.ts';
import { keepEarlyCandidates, resetRoutedWraps } from './notify-candidates.ts';
import { resetPlainEvents } from './plain-events.ts';
import { filtersWiden, type PendingChange, wireApplyDeadline } from './plan-change.ts';
import { RelaySubscription, WireMemory } from './relay-subscription.ts';
import { routeWireEvents } from './router.ts';
import type { WireSource, WireSpec } from './types.ts';
import { getWireSpec, onWireSpecChange } from './wire-inputs.ts';

interface WireSetup {
  readonly nostr: Pick<RelayPool, 'relay' | 'relays' | 'asGuest'>;
  readonly eventStore: Promise<EventStore>;
}

/** Runs until released. Another account or pool needs a new start. */
export function startWire({ nostr, eventStore }: WireSetup): Release {
  perfMark('wire.mount');
  const memory = new WireMemory();
  const subscriptions = new Map<RelayUrl, RelaySubscription>();
  let pending: PendingChange | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const route = (events: readonly NostrEvent[], source: WireSource) => routeWireEvents(eventStore, events, source);

  const guest = { relay: (url: string) => nostr.asGuest.relay(url), relays: nostr.relays };

  const stop = (relay: RelayUrl) => {
    subscriptions.get(relay)?.stop();
    subscriptions.delete(relay);
  };

  const applyPlan = () => {
    const subs = isIdle() ? [] : reachable(getWireSpec().subs);
    const wanted = new Map(subs.map(({ relay, filters }) => [relay, filters]));
    for (const relay of subscriptions.keys()) if (!wanted.has(relay)) stop(relay);

    const changed = [...subscriptions].filter(([relay, { sig }]) => JSON.stringify(wanted.get(relay)) !== sig);
    clearTimeout(timer);
    if (changed.length > 0) {
      const nowMs = steadyMs();
      const widening = changed.every(([relay, { filters }]) => filtersWiden(filters, wanted.get(relay) ?? []));
      pending = wireApplyDeadline(pending, nowMs, widening);
      if (pending.dueMs > nowMs) timer = setTimeout(applyDue, pending.dueMs - nowMs);
      else for (const [relay] of changed) stop(relay);
    }
    if (!changed.some(([relay]) => subscriptions.has(relay))) pending = undefined;

    for (const { relay, filters, asGuest } of subs) {
      if (subscriptions.has(relay)) continue;
      const setup = { relay, filters, nostr: asGuest ? guest : nostr, memory, route };
      subscriptions.set(relay, new RelaySubscription(setup));
    }
  };

  // Timers can fire slightly early, and the change would be delayed again.
  const applyDue = () => {
    if (pending) pending = { ...pending, dueMs: 0 };
    applyPlan();
  };

  const checkConnections = () => {
    for (const subscription of subscriptions.values()) subscription.checkConnection();
  };
  globalThis.addEventListener?.('online', checkConnections);

  const dropEarlyCandidates = keepEarlyCandidates();
  registerExitReset('wire', () => {
    resetPlainEvents();
    resetRoutedWraps();
    dropEarlyCandidates();
  });
  const releases = [
    dropEarlyCandidates,
    onWireSpecChange(applyPlan),
    onIdleChange(applyPlan),
    onRelayCooldownChange(applyPlan),
    onAnswersRefuted((url) => memory.refute(url as RelayUrl)),
    onRelaySocketOpen((url) => subscriptions.get(url as RelayUrl)?.socketOpened()),
    onPageVisible(() => {
      for (const subscription of subscriptions.values()) subscription.restart();
      checkConnections();
    }),
    () => globalThis.removeEventListener?.('online', checkConnections),
    watchHandedOverEvents(route),
  ];
  applyPlan();
  return () => {
    clearTimeout(timer);
    for (const release of releases.splice(0)) release();
    for (const relay of subscriptions.keys()) stop(relay);
  };
}

/** Leaves out relays on a cooldown. If all of them are, the device was probably offline, so each one is tried. */
function reachable(subs: WireSpec['subs']): WireSpec['subs'] {
  const awake = subs.filter(({ relay }) => !isRelayCoolingDown(relay));
  return awake.length > 0 ? awake : subs;
}

function onPageVisible(action: () => void): Release {
  const page = globalThis.document;
  if (!page) return () => {};
  const listener = () => {
    if (page.visibilityState === 'visible') action();
  };
  page.addEventListener('visibilitychange', listener);
  return () => page.removeEventListener('visibilitychange', listener);
}
