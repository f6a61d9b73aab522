// Relays of a test's own, which it can make misbehave while others run on the shared ones. They hold the same community.
import type { Browser, BrowserContext, BrowserContextOptions } from 'playwright-core';
import { afterAll, inject } from 'vitest';
import { startMediaServer } from '../../network/media-server.ts';
import type { NetworkInfo } from '../../network/network.ts';
import { startTestRelay, type TestRelay } from '../../network/relay.ts';
import { seedAvatars } from '../../network/seed-avatars.ts';
import { seedNetwork } from '../../network/seed.ts';
import { openBrowser } from './open-browser.ts';

export interface OwnRelaysOptions {
  /** The settings name no invite link, so a ban changes the keys. */
  readonly isClosed?: boolean;
  /** The settings name the application form. */
  readonly hasForm?: boolean;
  /** Where calls take place. Without it, where the shared network has them. */
  readonly voice?: VoicePlaces;
}

type VoicePlaces = NonNullable<NetworkInfo['voice']>;

/** The first relay is open, the second shows a stream only to those who have logged in with its key. */
export async function startOwnRelays({ hasForm = false, isClosed = false, voice }: OwnRelaysOptions = {}) {
  const { app } = inject('network');
  const relays = await Promise.all([startTestRelay(), startTestRelay({ login: 'streams' })]);
  const media = await startMediaServer();
  await seedAvatars(media);
  const { applicationForm, inviteUrl } = await seedNetwork({ relays, media, site: app });
  const seeded = relays[0].events;
  return {
    relays,
    media,
    inviteUrl,
    /** A device that has never seen the community. Its program asks only these relays by itself. */
    openDevice(
      browser: Browser,
      options: BrowserContextOptions = {},
      asked: readonly TestRelay[] = relays,
    ): Promise<BrowserContext> {
      const door = isClosed ? '' : inviteUrl;
      const places = { relays: relays.map(({ url }) => url), media: [media.url], inviteUrl: door } as const;
      const form = { ...(hasForm && { applicationForm }), ...(voice && { voice }) };
      return openDeviceOn(browser, { ...places, ...form, asked: asked.map(({ url }) => url) }, options);
    },
    /** As at the start, for the next test and for another try of the last one. */
    reset(): void {
      for (const relay of relays) {
        relay.script();
        relay.clear();
        relay.add(...seeded);
      }
    },
    close: () => Promise.all([media, ...relays].map((server) => server.close())),
  };
}

/** With a browser, for the tests of one file, which waits for both at its head. */
export async function openOwnRelays() {
  const browser = await openBrowser();
  const network = await startOwnRelays();
  afterAll(async () => {
    await browser.close();
    await network.close();
  });
  return { browser, network };
}

export interface DevicePlaces {
  readonly relays: readonly string[];
  /** Those that the program asks by itself; without it, all. */
  readonly asked?: readonly string[];
  readonly media: readonly [uploads: string, ...others: string[]];
  /** Everybody comes in by it. Without one a ban changes the keys. */
  readonly inviteUrl: string;
  /** People apply by it. */
  readonly applicationForm?: string;
  readonly voice?: VoicePlaces;
}

/** A device whose program finds other relays and media servers in its settings than the shared ones. */
export async function openDeviceOn(
  browser: Browser,
  places: DevicePlaces,
  options: BrowserContextOptions = {},
): Promise<BrowserContext> {
  // A service worker would fetch the whole program once more.
  const device = await browser.newContext({ ...options, serviceWorkers: 'block' });
  await changeSettings(device, places);
  return device;
}

/** For the pages that the device opens from now on. */
export async function changeSettings(
  device: BrowserContext,
  {
    applicationForm = '',
    inviteUrl,
    media,
    relays,
    asked = relays,
    voice = inject('network').voice ?? { brokers: [], media: '' },
  }: DevicePlaces,
): Promise<void> {
  const shared = await (await fetch(`${inject('network').app}/env.js`)).text();
  const settings = JSON.parse(shared.slice(shared.indexOf('{'), shared.lastIndexOf('}') + 1)) as {
    readonly GIFVERSE_ORIGIN: string;
    readonly LINK_PREVIEW_ENDPOINT: string;
    readonly BITCOIN_EXPLORERS: string;
  };
  const { BITCOIN_EXPLORERS, GIFVERSE_ORIGIN, LINK_PREVIEW_ENDPOINT } = settings;
  const own = JSON.stringify({
    ...settings,
    RELAYS: asked.join(),
    BLOSSOM_SERVERS: media[0],
    DEFAULT_AVATAR_SERVER: media.at(-1),
    TAVRINE_AV_SERVERS: voice.brokers.join(),
    LOCAL_HOSTS: [
      ...relays,
      ...media,
      ...voice.brokers,
      voice.media,
      ...Object.values(inject('network').git),
      BITCOIN_EXPLORERS,
      GIFVERSE_ORIGIN,
      LINK_PREVIEW_ENDPOINT,
    ]
      .flatMap((url) => (url ? new URL(url).host : []))
      .join(),
    OSTREL_INVITE_URL: inviteUrl,
    OSTREL_APPLY: applicationForm,
  });
  // Were the server's answer exchanged instead, the browser would keep nothing that it loads.
  await device.addInitScript(`{
    const own = ${own};
    Object.defineProperty(globalThis, 'ENV', { get: () => own, set() {}, configurable: true });
  }`);
}
