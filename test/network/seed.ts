// Fills the empty relays and the media server, so that the app opens a community in use.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { loadCompiledEngine } from '../compiled-engine.ts';
import { type Lightning, walletLink } from './lightning.ts';
import type { MediaServer } from './media-server.ts';
import { drawPortrait } from './portrait.ts';
import type { TestRelay } from './relay.ts';
import { seedCommunity, seededCommunity } from './seed-community.ts';
import { curatorPubkey, seedDirectory } from './seed-directory.ts';
import { makePulseRecords } from './seed-pulse.ts';
import { accountEvents, fixedBytes, memberNamed, MEMBERS, nsecOf, type MemberName } from './seed-members.ts';

/** The emoji in Alice's pack. */
const PACK_EMOJIS = ['mast', 'kettle', 'cloud'];
const fixedHex = (name: string) => bytesToHex(fixedBytes(name));

export interface SeededMember {
  readonly name: MemberName;
  readonly pubkey: string;
  readonly nsec: string;
  /** The link for connecting the member's wallet in the app's settings. */
  readonly wallet: string;
}

export interface SeedPlaces {
  readonly relays: readonly Pick<TestRelay, 'add' | 'url'>[];
  readonly media: MediaServer;
  /** The web app's URL, with which invite links start. */
  readonly site: string;
  /** The service for members' payments. If undefined, they can't pay or be paid. */
  readonly lightning?: Pick<Lightning, 'url'>;
}

export async function seedNetwork({ relays, media, site, lightning }: SeedPlaces) {
  const urls = relays.map(({ url }) => url);
  const nowMs = Date.now();
  await loadCompiledEngine();
  const accounts = MEMBERS.flatMap((member) =>
    accountEvents(member, { media, lightning }, urls, Math.floor(nowMs / 1000)),
  );
  const alice = memberNamed('alice');
  const emojis = new Map(
    PACK_EMOJIS.map((name) => [name, media.put(drawPortrait(fixedHex(name)), 'image/png', alice.pubkey)]),
  );
  accounts.push(
    alice.sign({
      kind: 30_030,
      created_at: Math.floor(nowMs / 1000) - 86_400,
      content: '',
      tags: [['d', 'rooftop'], ['title', 'Rooftop'], ...[...emojis].map((emoji) => ['emoji', ...emoji])],
    }),
  );
  const community = await seedCommunity({ emojis, media, relays: urls, site, nowMs });
  const directory = await seedDirectory({ media, relays: urls, site, nowMs });
  const add = (...events: readonly NostrEvent[]) => relays.forEach((relay) => relay.add(...events));
  add(...accounts, ...community.events, ...directory.events);
  return {
    curator: curatorPubkey(),
    /** Resolves when the relays have all boosts. */
    addBoosts: async () => {
      for await (const boost of directory.makeBoosts()) add(boost);
    },
    /** Adds the activity records of the last months. */
    addPulseRecords: async () => {
      for await (const record of makePulseRecords(seededCommunity(urls), Math.floor(nowMs / 1000))) add(record);
    },
    communityId: community.communityId,
    mainChannelId: community.mainChannelId,
    inviteUrl: community.inviteUrl,
    applicationForm: community.applicationForm,
    members: MEMBERS.map((member): SeededMember => {
      const { name, pubkey } = member;
      return { name, pubkey, nsec: nsecOf(member), wallet: walletLink(name, urls[0] ?? '') };
    }),
  };
}
