// The local network's community on third-party relays and a third-party media server.
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { inject } from 'vitest';
import { WebSocket } from 'ws';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { startMediaServer } from '../../network/media-server.ts';
import { seedAvatars } from '../../network/seed-avatars.ts';
import { seedNetwork } from '../../network/seed.ts';
import { type RealRelayProgram, type RelayRules, startRealRelay } from '../../real-relays.ts';
import { startServer } from '../../real-servers.ts';
import { type DevicePlaces, openDeviceOn } from './own-relays.ts';
import type { Road } from './walk-road.ts';

export interface RealNetwork extends Road {
  readonly relays: readonly string[];
  /** For devices that open with other settings later. */
  readonly places: DevicePlaces;
  readonly applicationForm: string;
  stopRelays(): Promise<unknown>;
  close(): Promise<unknown>;
}

/**
 * `startRealNetwork` starts the program without these rules, and applies them only after the
 * seeding.
 */
export type RelayPlan = readonly [RealRelayProgram, RelayRules];

/** Fills the relays while they accept everything, and then restarts them with their rules. */
export async function startRealNetwork(plans: readonly RelayPlan[]): Promise<RealNetwork> {
  const relays = await Promise.all(plans.map(([program]) => startRealRelay(program)));
  // Avatars and emoji of the members, which are uploaded without authentication.
  const avatars = await startMediaServer();
  const uploads = await startServer('blossom-rs', ({ port }) => ({ env: { PORT: String(port) } }));
  await seedAvatars(avatars);
  const events: NostrEvent[] = [];
  // Nothing is sent while the network is seeded. Every `add` collects into the same array, so an
  // event added for two relays is in it twice.
  const seeds = relays.map(({ url }) => ({
    url: url as RelayUrl,
    add: (...added: readonly NostrEvent[]) => void events.push(...added),
  }));
  const { applicationForm, inviteUrl } = await seedNetwork({
    relays: seeds,
    media: avatars,
    site: inject('network').app,
  });
  // After a restart, rnostr overwrites the first event that it ever received with the first new one.
  const spare = finalizeEvent({ kind: 1, content: '', tags: [], created_at: nowSeconds() }, generateSecretKey());
  // A Map keeps the place where a key was first inserted, so the spare event stays in front:
  // spare, a, b, a becomes spare, a, b. Each relay therefore receives the spare first, and that is
  // the one that rnostr may overwrite.
  const distinct = [...new Map([spare, ...events].map((event) => [event.id, event])).values()];
  // Has to finish before the restart, because the rules could refuse seeded events.
  await Promise.all(relays.map(({ url }) => publishAll(url, distinct)));
  // `Promise.all` keeps the order of its input, so the relay at an index is the one started from
  // the plan at that index.
  await Promise.all(relays.map((relay, index) => relay.restart(plans[index]![1])));
  const urls = relays.map(({ url }) => url);
  const media = [`http://localhost:${uploads.port}`, avatars.url] as const;
  const places = { relays: urls, media, inviteUrl: '' };
  return {
    relays: urls,
    inviteUrl,
    places,
    applicationForm,
    openDevice: (browser) => openDeviceOn(browser, places),
    // The media servers keep running, so only the relays are gone.
    stopRelays: () => Promise.all(relays.map((relay) => relay.stop())),
    close: () => Promise.all([avatars, uploads, ...relays].map((server) => server.close())),
  };
}

/**
 * Resolves once the relay has accepted every event, and rejects at the first refusal or if the
 * connection closes earlier. The list must not be empty, since only an OK resolves it. The spare
 * event guarantees that here.
 */
async function publishAll(url: string, events: readonly NostrEvent[]): Promise<void> {
  const socket = new WebSocket(url);
  await new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject));
  const waiting = new Set(events.map(({ id }) => id));
  await new Promise<void>((resolve, reject) => {
    // Also fires after the regular close below, when the promise is settled and the rejection has
    // no effect.
    socket.on('close', () => reject(new Error(`${url} has closed`)));
    socket.on('message', (data) => {
      const [type, id, isTaken, reason] = JSON.parse((data as Buffer).toString()) as [string, string, boolean, string];
      if (type === 'OK' && !isTaken) reject(new Error(`${url} refused an event: ${reason}`));
      // `delete` returns false for an id that is unknown or already confirmed, so a repeated OK
      // isn't counted twice.
      if (type === 'OK' && waiting.delete(id) && waiting.size === 0) resolve();
    });
    for (const event of events) socket.send(JSON.stringify(['EVENT', event]));
  });
  socket.close();
}
