// Events that come through the phone's own notification service or with a push message. No connection of this page has
// checked them.
import { isAndroid } from '../config/platform.ts';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { Release } from '../contracts/release.ts';
import { nativePlugin, onNativeEvent } from '../native/native-plugin.ts';
import { NOTIFICATION_PLUGIN } from '../native/notification-service.ts';
import { GIFT_WRAP_KIND } from '../nostr/kinds.ts';
import { GIFT_WRAP_KINDS, parseRelayEvent } from '../relay/relay-frames.ts';
import { eventIdMatches } from '../relay/signature-engine.ts';
import { verifyEvents } from '../relay/verify-events.ts';
import { onAppStateChange } from '../sync/app-state.ts';
import { isIdle } from '../sync/idle.ts';
import type { WireSource } from './types.ts';

type Route = (events: readonly NostrEvent[], source: WireSource) => Promise<boolean>;

const service = nativePlugin<{
  drainEvents(): Promise<{ readonly events?: unknown; readonly ids?: unknown; readonly relay?: unknown }>;
  ackDrain(batch: { readonly ids: unknown; readonly relay: unknown }): Promise<void>;
}>(NOTIFICATION_PLUGIN);

let routePushed: ((event: NostrEvent) => Promise<boolean>) | undefined;

/** Takes an event out of a push message. False when it is no good or nobody is there for it. */
export const routePushedEvent = async (event: unknown): Promise<boolean> => {
  const [checked] = await checkedEvents([event]);
  return checked?.kind === GIFT_WRAP_KIND && (await routePushed?.(checked)) === true;
};

/** Takes what the phone's service has collected, now and whenever the app comes back, and what it sends meanwhile. */
export function watchHandedOverEvents(route: Route): Release {
  const own = (event: NostrEvent) => route([event], { live: true });
  routePushed = own;
  const stopPushed = () => {
    if (routePushed === own) routePushed = undefined;
  };
  if (!isAndroid()) return stopPushed;

  let isEnded = false;
  let isDraining = false;
  const drain = async () => {
    if (isDraining) return;
    isDraining = true;
    try {
      while (!isEnded) {
        const { events, ids, relay } = await service.drainEvents();
        if (!Array.isArray(events) || events.length === 0) break;
        const isKept = await route(await checkedEvents(events.map(parseJson)), { live: false, relay: relayOf(relay) });
        // Unless the service hears that they are safe, it hands them over again.
        if (!isKept || isEnded) break;
        await service.ackDrain({ ids, relay });
      }
    } catch {
      // The service keeps what it has for the next time.
    } finally {
      isDraining = false;
    }
  };
  const receive = async ({ event, relay }: { readonly event: unknown; readonly relay: unknown }) => {
    if (isIdle()) return;
    const events = await checkedEvents([parseJson(event)]);
    if (events.length > 0 && !isEnded) await route(events, { live: true, relay: relayOf(relay) });
  };
  const releases = [
    stopPushed,
    onAppStateChange((isActive) => {
      if (isActive) void drain();
    }),
    onNativeEvent<{ event: unknown; relay: unknown }>(NOTIFICATION_PLUGIN, 'relayEvent', (data) => void receive(data)),
  ];
  void drain();
  return () => {
    isEnded = true;
    for (const release of releases) release();
  };
}

/** Of a wrap only the id is checked, as on a connection: its inner layers say who wrote it. */
async function checkedEvents(values: readonly unknown[]): Promise<NostrEvent[]> {
  const events = values.flatMap((value) => parseRelayEvent(value) ?? []);
  const signed = events.filter(({ kind }) => !GIFT_WRAP_KINDS.has(kind));
  const verdicts = signed.length > 0 ? await verifyEvents(signed) : [];
  const valid = new Set(signed.filter((_, index) => verdicts[index]));
  return events.filter((event) => (GIFT_WRAP_KINDS.has(event.kind) ? eventIdMatches(event) : valid.has(event)));
}

const relayOf = (value: unknown) => (typeof value === 'string' ? normalizeRelayUrl(value) : undefined);

function parseJson(text: unknown): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}
