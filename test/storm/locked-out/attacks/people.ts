import { bytesToHex } from '@noble/hashes/utils.js';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { TYPING_KIND } from '#src/core/nostr/kinds.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import {
  buildJoinRumor,
  buildKickRumor,
  buildNicknameRumor,
  buildSnapshotRumors,
  buildTimeoutRumor,
} from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { VOICE_PRESENCE_KIND } from '#src/community/protocol/kinds.ts';
import type { StreamRumor } from '#src/community/protocol/types.ts';
import { signFast } from '../../../compiled-engine.ts';
import { MEMBERS } from '../../../network/seed-members.ts';
import { type Attacker, channelHexOf, type Name } from '../attacker.ts';
import { type Attack, hoursAgo, inTurn, MARK, times } from './targets.ts';

const OTHERS = MEMBERS.slice(2, 9);
const NAMES = ['Oona Vale', 'Bob Lindqvist', 'Farid', 'Greta Holm', 'Yuki Mori'];

const intoGuestbook = (he: Attacker, rumor: StreamRumor, by?: Name): Promise<NostrEvent> =>
  he.wrap(rumor, currentGuestbookStreamKey(he.community), by);

export const joinCommunity = (he: Attacker, by: Name, ms: number): Promise<NostrEvent> =>
  intoGuestbook(he, buildJoinRumor(by.pubkey, ms), by);

function profileOf({ pubkey, secretKey }: Name, name: string): NostrEvent {
  const content = JSON.stringify({ name, about: name, picture: 'https://evil.example/face.png' });
  return signFast({ kind: 0, content, tags: [], created_at: Math.floor(Date.now() / 1_000) }, secretKey, pubkey);
}

/** Relays only forward it. */
export function signal(he: Attacker, by: Name, channel: string, kind: number, content = '', tags: string[][] = []) {
  const place = channelBindingTags(channelHexOf(channel) as ChannelId, he.community.rootEpoch);
  const rumor = buildStreamRumor({ kind, content, tags: [...place, ...tags], pubkey: by.pubkey, ms: Date.now() });
  return he.wrap(rumor, he.stream(channel), by, { ephemeral: true });
}

export const PEOPLE_ATTACKS: Readonly<Record<string, Attack>> = {
  'his return, with strangers': (he) =>
    times(30, (at) => joinCommunity(he, inTurn([he.self, ...he.strangers], at), hoursAgo(at % 2 ? 0 : 500))),
  'kicks and time-outs': async (he) => {
    const { authority, self } = he;
    const untilSecs = Math.floor(hoursAgo(-3) / 1_000);
    const kick = (at: number) => buildKickRumor(self.pubkey, inTurn(OTHERS, at).pubkey, Date.now(), authority);
    const timeout = (at: number) =>
      buildTimeoutRumor(self.pubkey, inTurn(OTHERS, at).pubkey, untilSecs, Date.now(), authority);
    return [
      ...(await times(OTHERS.length, (at) => intoGuestbook(he, kick(at)))),
      ...(await times(OTHERS.length, (at) => intoGuestbook(he, timeout(at)))),
    ];
  },
  nicknames: (he) =>
    times(MEMBERS.length, (at) => {
      const { pubkey } = inTurn(MEMBERS, at);
      return intoGuestbook(he, buildNicknameRumor(he.self.pubkey, pubkey, `${MARK} nick`, Date.now(), he.authority));
    }),
  'a member list of his own': (he) => {
    const people = [he.self, ...he.strangers].map(({ pubkey }) => pubkey);
    const parts = buildSnapshotRumors(he.self.pubkey, people, bytesToHex(randomKey32()), hoursAgo(10));
    return Promise.all(parts.map((part) => intoGuestbook(he, part)));
  },
  'new profiles': async ({ self, strangers }) =>
    [self, ...strangers].map((name, at) => profileOf(name, `${MARK} person ${at}`)),
  "members' names": async ({ strangers }) => NAMES.map((name, at) => profileOf(inTurn(strangers, at), name)),
  'typing and calls': async (he) => {
    const identity = ['identity', bytesToHex(randomKey32())];
    const people = [he.self, ...he.strangers.slice(0, 5)];
    return [
      ...(await times(people.length, (at) => signal(he, inTurn(people, at), 'chat', TYPING_KIND))),
      ...(await times(people.length, (at) =>
        signal(he, inTurn(people, at), 'on-air', VOICE_PRESENCE_KIND, 'joined', [identity]),
      )),
    ];
  },
};
