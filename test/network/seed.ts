// Fills the empty relays and the media server, so that the program opens into a living place.
import { bytesToHex } from '@noble/hashes/utils.js';
import { type Lightning, walletLink } from './lightning.ts';
import type { MediaServer } from './media-server.ts';
import { drawPortrait } from './portrait.ts';
import type { TestRelay } from './relay.ts';
import { seedCommunity } from './seed-community.ts';
import { accountEvents, fixedBytes, memberNamed, MEMBERS, nsecOf, type MemberName } from './seed-members.ts';

/** Of Alice's pack. */
const PACK_EMOJIS = ['mast', 'kettle', 'cloud'];
const fixedHex = (name: string) => bytesToHex(fixedBytes(name));

export interface SeededMember {
  readonly name: MemberName;
  readonly pubkey: string;
  readonly nsec: string;
  /** To connect in the program's settings. */
  readonly wallet: string;
}

export interface SeedPlaces {
  readonly relays: readonly Pick<TestRelay, 'add' | 'url'>[];
  readonly media: MediaServer;
  /** The address of the web app, which invite links begin with. */
  readonly site: string;
  /** Where members are paid and pay from; without it, nobody can. */
  readonly lightning?: Pick<Lightning, 'url'>;
}

export async function seedNetwork({ relays, media, site, lightning }: SeedPlaces) {
  const urls = relays.map(({ url }) => url);
  const nowMs = Date.now();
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
  for (const relay of relays) relay.add(...accounts, ...community.events);
  return {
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
