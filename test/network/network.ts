// The whole network on this machine, in one process: two relays, a media server, a search for GIFs, a
// service for link previews, one for push, a community that lives on them, and the web app with its settings.
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startAppServer, type AppKind } from './app-server.ts';
import { startGifServer } from './gif-server.ts';
import { startLightning } from './lightning.ts';
import { startMediaServer } from './media-server.ts';
import { startPreviewServer } from './preview-server.ts';
import { startPushService } from './push-service.ts';
import { startTestRelay } from './relay.ts';
import { seedAvatars } from './seed-avatars.ts';
import { seedNetwork, type SeededMember } from './seed.ts';

export type { AppKind };

/** Written as network.json when everything answers. */
export interface NetworkInfo {
  readonly app: string;
  /** The same app and community, where people join by application. Only of the built app. */
  readonly appWithForm?: string;
  readonly relays: readonly string[];
  readonly media: readonly string[];
  readonly communityId: string;
  readonly mainChannelId: string;
  readonly inviteUrl: string;
  readonly members: readonly SeededMember[];
  /** Issues invoices and keeps the wallets of the members. */
  readonly lightning: string;
}

export interface NetworkOptions {
  /** The first of the ports; see `PORTS`. */
  readonly portBase: number;
  readonly app: AppKind;
  /** A folder in which the app is built already. */
  readonly builtIn?: string;
}

const PORTS = {
  app: 0,
  openRelay: 1,
  guardedRelay: 2,
  media: 3,
  devSocket: 4,
  gifs: 5,
  previews: 6,
  appWithForm: 7,
  lightning: 8,
};

/** Describes the network that started last. */
const NEWEST = '.local/network.json';

export async function startNetwork({ portBase, app, builtIn }: NetworkOptions) {
  const folder = join('.local', String(portBase));
  const site = `http://localhost:${portBase + PORTS.app}`;
  const siteWithForm = `http://localhost:${portBase + PORTS.appWithForm}`;
  const relays = await Promise.all([
    startTestRelay({ port: portBase + PORTS.openRelay }),
    startTestRelay({ port: portBase + PORTS.guardedRelay, login: 'streams' }),
  ]);
  const media = await startMediaServer({ port: portBase + PORTS.media });
  const gifs = await startGifServer({ port: portBase + PORTS.gifs });
  const previews = await startPreviewServer({ port: portBase + PORTS.previews });
  const lightning = await startLightning({ port: portBase + PORTS.lightning, relay: relays[0].url });
  const push = startPushService(relays.map(({ url }) => url));
  // Only now: another network on these ports would still need its files.
  await rm(folder, { recursive: true, force: true });
  await withdraw(site);
  await mkdir(folder, { recursive: true });
  await seedAvatars(media);
  const { applicationForm, ...seeded } = await seedNetwork({ relays, media, site, lightning });
  const hosts = [...relays.map(({ url }) => url), media.url, gifs.url, previews.url, lightning.url].map(
    (url) => new URL(url).host,
  );
  const server = await startAppServer({
    kind: app,
    port: portBase + PORTS.app,
    socketPort: portBase + PORTS.devSocket,
    folder,
    builtIn,
    second: {
      port: portBase + PORTS.appWithForm,
      settings: { PUBLIC_WEB_ORIGIN: siteWithForm, OSTREL_APPLY: applicationForm },
    },
    settings: {
      RELAYS: relays.map(({ url }) => url).join(','),
      BLOSSOM_SERVERS: media.url,
      DEFAULT_AVATAR_SERVER: media.url,
      LOCAL_HOSTS: hosts.join(','),
      GIFVERSE_ORIGIN: gifs.url,
      BITCOIN_EXPLORERS: `${lightning.url}/api`,
      PUBLIC_WEB_ORIGIN: site,
      OSTREL_COMMUNITY_ID: seeded.communityId,
      MAIN_CHANNEL_ID: seeded.mainChannelId,
      OSTREL_INVITE_URL: seeded.inviteUrl,
      OSTREL_APPLY: '',
      LINK_PREVIEW_ENDPOINT: `${previews.url}/preview?url={url}`,
      NOSTR_PUSH2_PUBKEY: push.pubkey,
      NOSTR_PUSH2_RELAYS: relays.map(({ url }) => url).join(','),
      // What would call hosts that are not there.
      BLOCKLIST_AUTHORS: '',
      TAVRINE_AV_SERVERS: '',
    },
  });
  const info: NetworkInfo = {
    app: site,
    ...(app === 'built' && { appWithForm: siteWithForm }),
    relays: relays.map(({ url }) => url),
    media: [media.url],
    lightning: lightning.url,
    ...seeded,
  };
  const text = `${JSON.stringify(info, null, 2)}\n`;
  for (const file of [join(folder, 'network.json'), NEWEST]) await publish(file, text, portBase);
  return {
    info,
    relays,
    media,
    gifs,
    push,
    async close() {
      const servers = [lightning, push, server, media, gifs, previews, ...relays];
      await Promise.allSettled(servers.map((each) => each.close()));
      await rm(folder, { recursive: true, force: true });
      await withdraw(site);
    },
  };
}

/** In one step, so that nobody reads half of it. */
async function publish(file: string, text: string, portBase: number): Promise<void> {
  const draft = `${file}.${portBase}`;
  await writeFile(draft, text);
  await rename(draft, file);
}

/** Whoever waits for the file must not find what an ended network left there, or one that was killed. */
async function withdraw(site: string): Promise<void> {
  const newest = await readFile(NEWEST, 'utf8').catch(() => '');
  if (newest.includes(`"app": "${site}"`)) await rm(NEWEST, { force: true });
}
