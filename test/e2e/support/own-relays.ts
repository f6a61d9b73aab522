// Relays for a single test file, which it can make misbehave while other tests use the shared ones. They contain the
// same community.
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
  /** The servers for calls. The default is those of the shared network. */
  readonly voice?: VoicePlaces;
}

type VoicePlaces = NonNullable<NetworkInfo['voice']>;

/** The first relay is open; the second sends a stream's events only to clients that have authenticated with its key. */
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
    /** Opens a device that has never seen the community. By default, its program only connects to these relays. */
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
    /** Restores the initial state for the next test or a retry. */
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

/** Starts a browser and relays for the tests of one file. Await it at the top of the file. */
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
  /** The program's default relays. If omitted, all of `relays`. */
  readonly asked?: readonly string[];
  readonly media: readonly [uploads: string, ...others: string[]];
  /** The invite link for new accounts. Without one, a ban changes the keys. */
  readonly inviteUrl: string;
  /** The link of the application form. */
  readonly applicationForm?: string;
  readonly voice?: VoicePlaces;
}

/** Opens a device whose settings name other relays and media servers than the shared ones. */
export async function openDeviceOn(
  browser: Browser,
  places: DevicePlaces,
  options: BrowserContextOptions = {},
): Promise<BrowserContext> {
  // A service worker would download the whole program again.
  const device = await browser.newContext({ serviceWorkers: 'block', ...options });
  await changeSettings(device, places);
  return device;
}

/** Applies to pages that the device opens after this call. */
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
  // Intercepting the request for `/env.js` instead would disable the browser's HTTP cache.
  await device.addInitScript(`{
    const own = ${own};
    Object.defineProperty(globalThis, 'ENV', { get: () => own, set() {}, configurable: true });
  }`);
}
