// The members of the local network. Their keys are derived from their names, so they are the same at every start.
import { createHash } from 'node:crypto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { nsecEncode } from 'nostr-tools/nip19';
import { getPublicKey } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { signFast } from '../compiled-engine.ts';
import { lnurlOf } from './invoices.ts';
import type { MediaServer } from './media-server.ts';
import { drawPortrait } from './portrait.ts';

/**
 * A person or bot of the local network, with the secret key at hand so that seeding code can sign
 * in their name.
 */
export interface Member {
  readonly name: MemberName;
  readonly secretKey: Uint8Array;
  readonly pubkey: Pubkey;
  /**
   * Uses the member's own key, so callers pass a template without a public key.
   */
  sign(template: EventTemplate): NostrEvent;
}

/**
 * Display name and description by member name. The property names are also the input for the keys:
 * renaming one creates a different account, while changing the texts keeps it.
 */
const PROFILES = {
  owner: [
    'Oona Vale',
    'Keeps the mast standing and the kettle on. Started this with one antenna and a borrowed laptop.',
  ],
  alice: ['Alice', 'Weather pictures from the roof, coffee before sunrise.'],
  bob: ['Bob Lindqvist', 'Carpenter. If it wobbles, I have an opinion.'],
  ines: ['Inês Duarte', 'Signal processing by day, surfing by luck.'],
  tomas: ['Tomáš', 'I fix what I broke last week.'],
  yuki: ['Yuki Mori', 'Maps, clouds, and maps of clouds.'],
  farid: ['Farid', 'Long cables, short meetings.'],
  greta: ['Greta Holm', 'Retired harbour pilot. I have seen that cloud before.'],
  mateo: ['Mateo 🛰️', 'Night shift. Awake when the good passes are.'],
  lin: ['Lin', 'Learning to solder. Mostly burning fingers.'],
  sven: ['Sven Aas', 'Owns three ladders and lends two.'],
  amara: ['Amara Obi', 'School physics teacher. My class names the satellites.'],
  jules: ['Jules Fontaine', 'Writes the newsletter nobody asked for.'],
  kettle: ['Kettle', 'Tells the wind by the sound of boiling water. A program, not a person.'],
} as const;

export type MemberName = keyof typeof PROFILES;

/**
 * Selects the account whose profile is marked as a bot and which publishes the command list.
 */
const BOT = 'kettle';

const BOT_COMMANDS = [
  { name: 'tea', description: 'Puts the kettle on' },
  {
    name: 'wind',
    description: 'How it blows on the roof',
    args: [
      { name: 'unit', type: 'choice', required: true, choices: ['knots', 'beaufort'], description: 'What to count in' },
      { name: 'for', type: 'user', description: 'Who asked' },
      { name: 'note', type: 'string', description: 'Anything the kettle should know' },
    ],
  },
];

/** 32 bytes derived from a name, for keys and ids that should be the same at every start. */
export function fixedBytes(name: string): Uint8Array {
  // The prefix is part of the hash, so changing it replaces the keys and ids derived here. SHA-256
  // gives exactly 32 bytes, and the copy turns Node's Buffer into a plain Uint8Array.
  return new Uint8Array(createHash('sha256').update(`local network: ${name}`).digest());
}

/**
 * Built once when the module loads, in the order of `PROFILES`. Later calls share these objects
 * and their key arrays.
 */
export const MEMBERS: readonly Member[] = (Object.keys(PROFILES) as MemberName[]).map(makeMember);

export function memberNamed(name: MemberName): Member {
  // A linear search is enough for 14 members. The type already limits the names, so the error
  // concerns callers that got around it with a cast.
  const member = MEMBERS.find((candidate) => candidate.name === name);
  if (!member) throw new Error(`nobody is called ${name}`);
  return member;
}

export const nsecOf = ({ secretKey }: Member): string => nsecEncode(secretKey);

/** The secret from which the keys of an account's synced settings are derived. */
export const settingsRootOf = (name: MemberName): string => bytesToHex(fixedBytes(`settings of ${name}`));

/**
 * The secret key is the hash of the bare name. The public key is computed once and handed to
 * `signFast` with each template.
 */
function makeMember(name: MemberName): Member {
  const secretKey = fixedBytes(name);
  const pubkey = getPublicKey(secretKey) as Pubkey;
  return { name, secretKey, pubkey, sign: (template) => signFast(template, secretKey, pubkey) };
}

interface AccountPlaces {
  readonly media: MediaServer;
  /**
   * Without it, the profiles contain no `lud06` payment address.
   */
  readonly lightning?: { readonly url: string } | undefined;
}

/** What an account publishes about itself: its profile, relays, media server and follow list. */
export function accountEvents(
  member: Member,
  { lightning, media }: AccountPlaces,
  relays: readonly string[],
  nowSecs: number,
) {
  const [displayName, about] = PROFILES[member.name];
  const picture = media.put(drawPortrait(member.pubkey), 'image/png', member.pubkey);
  // Dates the account's events 30 days back, so that anything newer of the same kind replaces
  // them.
  const publish = (kind: number, tags: string[][], content = '') =>
    member.sign({ kind, tags, content, created_at: nowSecs - 86_400 * 30 });
  // The follow list leaves out the member itself, so each of the 14 accounts follows 13 others.
  // Both relay lists name the same relays but use different tags, 'r' and 'relay'. Spreading
  // `false` or `undefined` into the profile adds no field, so `bot` and `lud06` are absent where
  // they do not apply.
  return [
    publish(
      0,
      [],
      JSON.stringify({
        name: displayName,
        about,
        picture,
        ...(member.name === BOT && { bot: true }),
        ...(lightning && { lud06: lnurlOf(member.name, lightning.url) }),
      }),
    ),
    publish(
      3,
      MEMBERS.filter(({ name }) => name !== member.name).map(({ pubkey }) => ['p', pubkey]),
    ),
    publish(
      10_002,
      relays.map((url) => ['r', url]),
    ),
    publish(
      10_050,
      relays.map((url) => ['relay', url]),
    ),
    publish(10_063, [['server', media.url]]),
    ...(member.name === BOT ? [publish(10_304, [], JSON.stringify({ v: 1, commands: BOT_COMMANDS }))] : []),
  ];
}
