// Events that arrive through the phone's own notification service or with a push message. They haven't been verified by
// a connection of this page.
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

/** Handles an event from a push message. Returns false when it is invalid or no account can handle it. */
export const routePushedEvent = async (event: unknown): Promise<boolean> => {
  const [checked] = await checkedEvents([event]);
  return checked?.kind === GIFT_WRAP_KIND && (await routePushed?.(checked)) === true;
};

/**
 * Handles what the phone's service has collected, now and whenever the app returns to the foreground, and what the
 * service sends in between.
 */
export function watchHandedOverEvents(route: Route): Release {
  const handler = (event: NostrEvent) => route([event], { live: true });
  routePushed = handler;
  const stopPushed = () => {
    if (routePushed === handler) routePushed = undefined;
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
        // Without an acknowledgement the service hands them over again.
        if (!isKept || isEnded) break;
        await service.ackDrain({ ids, relay });
      }
    } catch {
      // The service keeps them for the next time.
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

/** For wraps only the id is verified, as on a connection: their inner layers prove who wrote them. */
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
