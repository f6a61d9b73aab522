// Every event that reaches the device by itself comes through here, and goes to the feature that understands it.
import type { NostrEvent } from '../contracts/events.ts';
import type { Release } from '../contracts/release.ts';
import type { EventStore } from '../contracts/store.ts';
import { GIFT_WRAP_KINDS } from '../relay/relay-frames.ts';
import { announceWireScopes } from '../store/wire-bus.ts';
import { dispatchNotifyCandidates } from './notify-candidates.ts';
import { isStrayGitEvent, keepPlainEvents, wireTopicOf } from './plain-events.ts';
import type { WireHandler, WireOutcome, WireSource } from './types.ts';

/**
 * In which order the handlers are asked whether an event is theirs. A wrap says little of what is in it: whoever knows
 * its address is surer than whoever finds the account's name on it.
 */
const STAGES = ['streams', 'invites', 'letters', 'plain events', 'strays'] as const;
type WireStage = (typeof STAGES)[number];

const handlers = new Map<WireHandler, WireStage>();

/** Wraps that no handler wants are dropped, all other events stored. */
export function registerWireHandler(stage: WireStage, handler: WireHandler): Release {
  // A copy, so that each registration has an end of its own.
  const own = { ...handler };
  handlers.set(own, stage);
  return () => void handlers.delete(own);
}

/**
 * Hands a batch to its features, and then says what has changed. Resolves to whether everything was kept; it never
 * fails. What one feature can't handle is no other's loss.
 */
export async function routeWireEvents(
  eventStore: Promise<EventStore>,
  events: readonly NostrEvent[],
  source: WireSource,
): Promise<boolean> {
  const outcomes = await Promise.all(
    [...sortByHandler(events, plainEventHandler(eventStore))].map(async ([handler, own]) => {
      try {
        return await handler.take(own, source);
      } catch (error) {
        console.error('Some events could not be handled:', error);
        return { incomplete: true };
      }
    }),
  );
  const scopes = new Set(outcomes.flatMap((outcome: WireOutcome) => [...(outcome.scopes ?? [])]));
  if (scopes.size > 0) announceWireScopes(scopes);
  dispatchNotifyCandidates(outcomes.flatMap((outcome: WireOutcome) => outcome.candidates ?? []));
  return outcomes.every((outcome: WireOutcome) => !outcome.incomplete);
}

function sortByHandler(events: readonly NostrEvent[], plain: WireHandler): Map<WireHandler, NostrEvent[]> {
  const inOrder = [...handlers]
    .toSorted(([, a], [, b]) => STAGES.indexOf(a) - STAGES.indexOf(b))
    .map(([handler]) => handler);
  const sorted = new Map<WireHandler, NostrEvent[]>();
  for (const event of events) {
    const handler = [...inOrder, plain].find(({ accepts }) => accepts(event));
    if (!handler) continue;
    const own = sorted.get(handler);
    if (own) own.push(event);
    else sorted.set(handler, [event]);
  }
  return sorted;
}

const plainEventHandler = (eventStore: Promise<EventStore>): WireHandler => ({
  accepts: (event) => !GIFT_WRAP_KINDS.has(event.kind) && !isStrayGitEvent(event),
  async take(events, { relay }) {
    const { fresh, incomplete } = await keepPlainEvents(eventStore, events, relay);
    return { scopes: fresh.flatMap((event) => wireTopicOf(event) ?? []), incomplete };
  },
});
