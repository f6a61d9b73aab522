// Routes every event that the device receives without having requested it individually to the feature that understands
// it.
import type { NostrEvent } from '../contracts/events.ts';
import type { Release } from '../contracts/release.ts';
import type { EventStore } from '../contracts/store.ts';
import { GIFT_WRAP_KINDS } from '../relay/relay-frames.ts';
import { announceWireScopes } from '../store/wire-bus.ts';
import { dispatchNotifyCandidates } from './notify-candidates.ts';
import { isStrayGitEvent, keepPlainEvents, wireTopicOf } from './plain-events.ts';
import type { WireHandler, WireOutcome, WireSource } from './types.ts';

/**
 * The order in which handlers are asked whether an event is theirs. A wrap reveals little about its content: a handler
 * that knows its address is more reliable than one that only finds the account's name on it.
 */
const STAGES = ['streams', 'invites', 'letters', 'plain events', 'strays'] as const;
type WireStage = (typeof STAGES)[number];

const handlers = new Map<WireHandler, WireStage>();

/** Wraps that no handler accepts are dropped; all other events are stored. */
export function registerWireHandler(stage: WireStage, handler: WireHandler): Release {
  // A copy, so that each registration can be ended by itself.
  const registration = { ...handler };
  handlers.set(registration, stage);
  return () => void handlers.delete(registration);
}

/**
 * Passes a batch of events to the features and then announces what has changed. Resolves to whether everything was
 * stored. Never rejects: an error in one feature doesn't affect the others.
 */
export async function routeWireEvents(
  eventStore: Promise<EventStore>,
  events: readonly NostrEvent[],
  source: WireSource,
): Promise<boolean> {
  const outcomes = await Promise.all(
    [...sortByHandler(events, plainEventHandler(eventStore))].map(async ([handler, handled]) => {
      try {
        return await handler.take(handled, source);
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
    const group = sorted.get(handler);
    if (group) group.push(event);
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
