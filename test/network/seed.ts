// Fills the empty relays and the media server, so that the program opens into a living place.
import type { MediaServer } from './media-server.ts';
import type { TestRelay } from './relay.ts';
import { seedCommunity } from './seed-community.ts';
import { accountEvents, MEMBERS, nsecOf, type MemberName } from './seed-members.ts';

export interface SeededMember {
  readonly name: MemberName;
  readonly pubkey: string;
  readonly nsec: string;
}

export interface SeedPlaces {
  readonly relays: readonly TestRelay[];
  readonly media: MediaServer;
  /** The address of the web app, which invite links begin with. */
  readonly site: string;
}

export async function seedNetwork({ relays, media, site }: SeedPlaces) {
  const urls = relays.map(({ url }) => url);
  const nowMs = Date.now();
  const accounts = MEMBERS.flatMap((member) => accountEvents(member, media, urls, Math.floor(nowMs / 1000)));
  const community = await seedCommunity({ relays: urls, site, nowMs });
  for (const relay of relays) relay.add(...accounts, ...community.events);
  return {
    communityId: community.communityId,
    mainChannelId: community.mainChannelId,
    inviteUrl: community.inviteUrl,
    members: MEMBERS.map((member): SeededMember => {
      const { name, pubkey } = member;
      return { name, pubkey, nsec: nsecOf(member) };
    }),
  };
}
