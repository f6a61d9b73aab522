// The complete local network in one process: relays, a media server, services for GIFs, link previews, payments, push
// notifications and calls, a community with members, and the web app with the settings for all of them.
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { bitcoinAddressForPubkey } from '#src/wallet/bitcoin/taproot.ts';
import { startAppServer, type AppKind } from './app-server.ts';
import { publishGames } from './apps/games.ts';
import { startSandboxServer } from './apps/sandbox-server.ts';
import { startVideoService } from './apps/video-service.ts';
import { type GitPlacesInfo, startGitPlaces } from './git-places.ts';
import { startGifServer } from './gif-server.ts';
import { type GroupServersInfo, startGroupServers } from './groups/group-servers.ts';
import { startLightning } from './lightning.ts';
import { startMediaServer } from './media-server.ts';
import { startPreviewServer } from './preview-server.ts';
import { startPushService } from './push-service.ts';
import { startTestRelay } from './relay.ts';
import { startReleases } from './releases.ts';
import { seedAvatars } from './seed-avatars.ts';
import { seedNetwork, type SeededMember } from './seed.ts';
import { inBrowsers } from './site-name.ts';
import { startVoice } from './voice.ts';

export type { AppKind };

/** Written to `network.json` when all servers are ready. */
export interface NetworkInfo {
  readonly app: string;
  /** The same page with the host name for browsers. Mini-apps only work there. */
  readonly page: string;
  /** The same app and community, but users apply to join. Only for the built app. */
  readonly appWithForm?: string;
  readonly relays: readonly string[];
  readonly media: readonly string[];
  readonly communityId: string;
  readonly mainChannelId: string;
  readonly inviteUrl: string;
  readonly members: readonly SeededMember[];
  /** Issues invoices and holds the members' wallets. */
  readonly lightning: string;
  /** The relays with repositories, and the server with build logs. */
  readonly git: GitPlacesInfo;
  /** The relays with groups. */
  readonly groups: GroupServersInfo;
  /** The servers for calls. Undefined if this machine has no media server. */
  readonly voice?: { readonly brokers: readonly string[]; readonly media: string };
}

export interface NetworkOptions {
  /** The first of the ports; see `PORTS`. */
  readonly portBase: number;
  readonly app: AppKind;
  /** A folder that already contains the built app. */
  readonly builtIn?: string;
}

/**
 * Offsets from `portBase`. At most twelve, so that several networks can run twelve ports apart. All other servers use
 * free ports.
 */
const PORTS = {
  app: 0,
  openRelay: 1,
  guardedRelay: 2,
  media: 3,
  voiceStreams: 4,
  gifs: 5,
  previews: 6,
  // These two share a port: the first is only for the sources, the second only for the built app.
  devSocket: 7,
  appWithForm: 7,
  lightning: 8,
  voiceBroker: 9,
  secondVoiceBroker: 10,
  voice: 11,
};

/** Describes the network that was started last. */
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
  const sandbox = await startSandboxServer();
  const videos = await startVideoService();
  const releases = await startReleases();
  const push = startPushService(relays.map(({ url }) => url));
  const git = await startGitPlaces();
  const voice = await startVoice({
    brokers: [portBase + PORTS.voiceBroker, portBase + PORTS.secondVoiceBroker],
    media: portBase + PORTS.voice,
    mediaStreams: portBase + PORTS.voiceStreams,
  });
  const groups = await startGroupServers({ media, voice });
  const voicePlaces = voice && { brokers: voice.brokers.map(({ url }) => url), media: voice.media.url };
  // Only after the servers have got their ports: another network that uses them would still need its files.
  await rm(folder, { recursive: true, force: true });
  await withdraw(site);
  await mkdir(folder, { recursive: true });
  await seedAvatars(media);
  const { addBoosts, addPulseRecords, applicationForm, curator, ...seeded } = await seedNetwork({
    relays,
    media,
    site,
    lightning,
  });
  for (const relay of relays) relay.add(...groups.accountLists, ...releases.events);
  for (const { pubkey } of seeded.members) lightning.chain.fund(bitcoinAddressForPubkey(pubkey), 400_000, 600_000);
  const hosts = [
    ...relays.map(({ url }) => url),
    media.url,
    gifs.url,
    previews.url,
    lightning.url,
    releases.url,
    ...Object.values(git.info),
    groups.info.workspace,
    ...(voicePlaces ? [...voicePlaces.brokers, voicePlaces.media] : []),
  ].map((url) => new URL(url).host);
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
      GIT_INDEX_RELAY: git.info.index,
      BLOSSOM_SERVERS: media.url,
      DEFAULT_AVATAR_SERVER: media.url,
      LOCAL_HOSTS: hosts.join(','),
      GIFVERSE_ORIGIN: gifs.url,
      BITCOIN_EXPLORERS: `${lightning.url}/api`,
      // These addresses belong to nobody.
      DONATION_BITCOIN: 'bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t4',
      DONATION_MONERO: `4${'8'.repeat(94)}`,
      PUBLIC_WEB_ORIGIN: site,
      RELEASE_AUTHORS: releases.author,
      SANDBOX_DOMAIN: sandbox.domain,
      YOUTUBE_PLAYER: videos.origin,
      GAMES: JSON.stringify(await publishGames(media)),
      RELAY_GROUPS: 'true',
      OSTREL_COMMUNITY_ID: seeded.communityId,
      MAIN_CHANNEL_ID: seeded.mainChannelId,
      OSTREL_INVITE_URL: seeded.inviteUrl,
      OSTREL_APPLY: '',
      LINK_PREVIEW_ENDPOINT: `${previews.url}/preview?url={url}`,
      NOSTR_PUSH2_PUBKEY: push.pubkey,
      NOSTR_PUSH2_RELAYS: relays.map(({ url }) => url).join(','),
      TAVRINE_AV_SERVERS: voicePlaces?.brokers.join(',') ?? '',
      DISCOVER_CURATION: curator,
      // Empty, because the default needs relays outside this machine.
      BLOCKLIST_AUTHORS: '',
    },
  });
  const info: NetworkInfo = {
    app: site,
    page: inBrowsers(site),
    ...(app === 'built' && { appWithForm: siteWithForm }),
    relays: relays.map(({ url }) => url),
    media: [media.url],
    lightning: lightning.url,
    git: git.info,
    groups: groups.info,
    ...(voicePlaces && { voice: voicePlaces }),
    ...seeded,
  };
  void addBoosts().then(addPulseRecords);
  const text = `${JSON.stringify(info, null, 2)}\n`;
  for (const file of [join(folder, 'network.json'), NEWEST]) await publish(file, text, portBase);
  return {
    info,
    relays,
    media,
    gifs,
    git,
    groups,
    push,
    voice,
    async close() {
      const servers = [
        ...(voice ? [voice] : []),
        git,
        groups,
        lightning,
        push,
        server,
        media,
        gifs,
        previews,
        sandbox,
        releases,
        videos,
        ...relays,
      ];
      await Promise.allSettled(servers.map((each) => each.close()));
      await rm(folder, { recursive: true, force: true });
      await withdraw(site);
    },
  };
}

/** Replaces the file in one step, so that nobody reads an incomplete one. */
async function publish(file: string, text: string, portBase: number): Promise<void> {
  const draft = `${file}.${portBase}`;
  await writeFile(draft, text);
  await rename(draft, file);
}

/** Deletes the description of an earlier network at this address, in case that network couldn't do so itself. */
async function withdraw(site: string): Promise<void> {
  const newest = await readFile(NEWEST, 'utf8').catch(() => '');
  if (newest.includes(`"app": "${site}"`)) await rm(NEWEST, { force: true });
}
