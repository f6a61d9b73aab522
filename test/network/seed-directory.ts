// What users can discover: other communities, themes and emoji packs, and a curator who recommends some of them.
import { createHash } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { bytesToHex } from '@noble/hashes/utils.js';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowSeconds, resetClockOffset } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import { buildBoostEvent } from '#src/community/admin/listings/boost-events.ts';
import { buildListingEvent } from '#src/community/admin/listings/listing-events.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { buildInviteBundleEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { INVITE_TOKEN_BYTES } from '#src/community/protocol/invites/invite-secrets.ts';
import { editionBindingKey } from '#src/community/protocol/keys/entity-ids.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { EDITION, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { buildCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import type { MediaServer } from './media-server.ts';
import { drawPortrait } from './portrait.ts';
import { at } from './seed-community.ts';
import { fixedBytes, memberNamed } from './seed-members.ts';

/**
 * One community to seed. Its roots, channel ids and invite secrets are hashed from `name`, and its
 * account key from `host`. Two entries with the same name would get the same roots and link, and
 * two with the same host would share an account.
 */
interface Place {
  readonly name: string;
  readonly description: string;
  readonly host: string;
  /**
   * The first one receives the greeting message, so the list needs at least one entry.
   */
  readonly channels: readonly string[];
  /** The community that this one imitates. */
  readonly copies?: Place;
}

/**
 * Channel names are given as one string and split at spaces, so a name cannot contain a space:
 * 'bench steam parts wanted' gives four channels, not three.
 */
const place = (name: string, host: string, channels: string, description: string): Place => ({
  name,
  host,
  channels: channels.split(' '),
  description,
});

/**
 * Has its own constant because the last entry of the list refers to it as the place it copies.
 */
const BAKERS = place(
  'Bread Before Six',
  'Paulo Reis',
  'dough crumb-shots ovens',
  'Sourdough for people who are up anyway.',
);
/**
 * The order carries meaning. The position decides how old a community and its listing are, who
 * publishes which theme, who boosts and which listings are boosted. The two entries that the
 * curator does not follow must stay at the end.
 */
const PLACES: readonly Place[] = [
  place('Slow Radio', 'Noor Haddad', 'lounge schedule tape-swap', 'Long recordings of small places. Headphones help.'),
  BAKERS,
  place(
    'The Moss Society',
    'Signe Dahl',
    'finds microscopes walks',
    'We look down. There is more going on than you think.',
  ),
  place('Tiny Engines', 'Ravi Menon', 'bench steam parts wanted', 'Model engines that really run, most of the time.'),
  place('Night Trains', 'Clara Weiss', 'routes sleepers delays', 'Across the continent lying down.'),
  place('Pixel Kitchen', 'Jonas Blom', 'sprites palettes jams critique', 'Sixteen colours are plenty.'),
  place('Harbour Choir', 'Maeve Quinn', 'rehearsals scores shanties', 'Loud, friendly, sometimes in tune.'),
  place('Second Draft', 'Ada Okafor', 'pages feedback sprints', 'A writing group that finishes things.'),
  place('Cold Water Club', 'Elin Strand', 'today spots thermos', 'Four degrees is warm enough.'),
  place('Map Room', 'Teo Marin', 'projections old-maps tools', 'Every map lies. We compare the lies.'),
  place('Bike Kitchen', 'Lotte Vos', 'repairs frames rides', 'Bring a broken bike, leave with a story.'),
  place('Ferment Club', 'Hana Sato', 'miso pickles accidents', 'Jars that talk back.'),
  place('Open Synth', 'Marek Novak', 'patches circuits listening', 'Oscillators, filters and a soldering iron.'),
  place('Dark Sky Watch', 'Ines Faro', 'tonight scopes images', 'Far from the lamps, close to the planets.'),
  place('Letterpress', 'Otto Lang', 'type ink postcards', 'Words with weight.'),
  place('Bouldering Beta', 'Kim Aalto', 'problems partners injuries', 'It is always the feet.'),
  place('Tea Desk', 'Wen Li', 'leaves pots sessions', 'One kettle, eleven infusions.'),
  place('Dune Walkers', 'Yara Said', 'routes birds wind', 'Sand in everything, no regrets.'),
  place('Chess at Lunch', 'Boris Petrov', 'games puzzles blunders', 'Fifteen minutes and a sandwich.'),
  place('The Repair Shelf', 'Agnes Moreau', 'radios lamps manuals', 'Nothing is thrown away before we have seen it.'),
  place('Rooftop Bees', 'Luca Conti', 'hives honey swarms', 'Forty thousand neighbours on the sixth floor.'),
  place('Sketch Daily', 'Mina Park', 'today prompts sketchbooks', 'Ten minutes, no eraser.'),
  place('Language Swap', 'Diego Luna', 'english portuguese corrections', 'Make mistakes in company.'),
  place('Small Games', 'Freya Holt', 'playtests rules printing', 'Board games that fit in a pocket.'),
  place('Field Notes', 'Samir Aziz', 'sightings sounds methods', 'Amateurs in the best sense.'),
  place('Analog Summer', 'Nina Berg', 'film darkroom swaps', 'Thirty-six chances, then patience.'),
  place('Wool and Wire', 'Gwen Price', 'patterns yarn electronics', 'Knitting that lights up.'),
  place('Lunar Garden', 'Tariq Noor', 'seeds soil harvest', 'Vegetables on a balcony that faces north.'),
  place('Fast Boats', 'Rick Vale', 'deals deals-2', 'Best prices. Ask for the price list.'),
  { ...place('Free Coins Daily', 'Max Gain', 'gifts', 'Everybody wins. Bring a friend.'), copies: BAKERS },
];
/** Nobody trustworthy recommends the last two. */
const VOUCHED = PLACES.length - 2;

/**
 * Title, background, text and primary colour. Each theme is published by the host at the same
 * position in `PLACES`, so this list must not grow longer than that one.
 */
const THEMES = [
  ['Harbour at Four', '#0b1d2a', '#dff1f5', '#3fc1c9'],
  ['Paper and Ink', '#f6f1e4', '#1f1b16', '#a33b20'],
  ['Moss', '#12201a', '#e3f0e2', '#7bc86c'],
  ['Strawberry Milk', '#fff0f4', '#4a1d2b', '#e0467c'],
  ['Night Train', '#14121f', '#ece8ff', '#f2b84b'],
  ['Old Terminal', '#0a0f0a', '#c8facc', '#3bea62'],
  ['Lemon Shade', '#fffbe0', '#33300f', '#8a7a00'],
  ['Cold Water', '#e9f4fb', '#0c2a3d', '#0b76b7'],
  ['Copper', '#1c1310', '#f7e6da', '#e07a3f'],
  ['Lavender Field', '#f3effc', '#2a1f47', '#7a4fd0'],
  ['Beehive', '#1a1607', '#fff3cf', '#ffc21a'],
  ['Clay', '#efe3d8', '#3a251a', '#b4532a'],
] as const;

const DAY_SECS = 86_400;
/**
 * Member keys come from the same function with the bare member name, so a member called 'curator'
 * would end up with this key.
 */
const CURATOR = fixedBytes('curator');
/**
 * The prefix keeps host keys apart from the other values derived here, such as a community's root
 * or salt.
 */
const hostKey = ({ host }: Place) => fixedBytes(`host ${host}`);

/** The account that decides what users see first. */
export const curatorPubkey = () => publicKeyOf(CURATOR);

interface DirectoryPlaces {
  readonly media: MediaServer;
  readonly relays: readonly string[];
  readonly site: string;
  readonly nowMs: number;
}

/**
 * The events that are ready at once, and a function for the boosts, which need proof of work.
 */
export interface SeededDirectory {
  readonly events: readonly NostrEvent[];
  /** Takes a few seconds, so it should run in the background. */
  readonly makeBoosts: () => AsyncIterable<NostrEvent>;
}

/**
 * Builds the places one after another, then the themes and the emoji pack. Times are counted back
 * from `nowMs`, so a newly seeded network looks as if it had been in use for a while.
 */
export async function seedDirectory(places: DirectoryPlaces): Promise<SeededDirectory> {
  const nowSecs = Math.floor(places.nowMs / 1000);
  const events: NostrEvent[] = [
    publish(CURATOR, 0, nowSecs - 90 * DAY_SECS, [], JSON.stringify({ name: 'Wanda', about: 'Finds good places.' })),
    publish(
      CURATOR,
      3,
      nowSecs - DAY_SECS,
      PLACES.slice(0, VOUCHED).map((each) => ['p', publicKeyOf(hostKey(each))]),
    ),
  ];
  // Listing ids in the order of `PLACES`. The boosts pick by position and cut this list at
  // `VOUCHED`, so no place may be skipped or reordered.
  const listings: string[] = [];
  for (const [index, each] of PLACES.entries()) {
    // Places are 90 minutes apart: the first is dated 1.5 hours back, the thirtieth 45 hours.
    // `writePlace` reads its times from `nowSeconds()`, so the calls are awaited in turn and not
    // run in parallel.
    const { inviteUrl, own } = await at(places.nowMs - (index + 1) * 5_400_000, () => writePlace(each, places));
    // The host signs the listing with an explicit time, 7,000 seconds further back for each place,
    // so the first place has the newest listing.
    const listing = publishRequest(hostKey(each), nowSecs - (index + 1) * 7_000, buildListingEvent({ inviteUrl })!);
    listings.push(listing.id);
    events.push(...own, listing);
  }
  // Everything from here on computes its times from `nowSecs`, so the themes, the pack and the
  // boosts do not depend on the shifted clock.
  resetClockOffset();
  for (const [index, [title, background, text, primary]] of THEMES.entries()) {
    // The `d` tag identifies the theme among those of its author: 'Harbour at Four' becomes
    // 'harbour-at-four'. The third value of a `c` tag says which role the colour has.
    const tags = [
      ['d', title.toLowerCase().replaceAll(' ', '-')],
      ['title', title],
      ['c', background, 'background'],
      ['c', text, 'text'],
      ['c', primary, 'primary'],
    ];
    events.push(publish(hostKey(PLACES[index]!), 36_767, nowSecs - (index + 1) * 9_000, tags));
  }
  // The name is hashed to hex first, because `drawPortrait` is otherwise given public keys in that
  // form. The same name therefore passes the same input at every start.
  const emoji = (name: string) => [
    'emoji',
    name,
    places.media.put(drawPortrait(hex(name)), 'image/png', curatorPubkey()),
  ];
  const pack = [['d', 'kitchen'], ['title', 'Kitchen'], ...['loaf', 'jar', 'ladle'].map(emoji)];
  events.push(publish(hostKey(PLACES[1]!), 30_030, nowSecs - DAY_SECS, pack));
  // Calling `makeBoosts` starts no work yet. An async generator runs when it is iterated, and each
  // call begins again from the first booster.
  return { events, makeBoosts: () => makeBoosts(listings, nowSecs) };
}

/** Each booster recommends fewer communities than the one before. The last one is unknown to everybody else. */
async function* makeBoosts(listings: readonly string[], nowSecs: number): AsyncIterable<NostrEvent> {
  // Two hosts, a member, and the host of the last place, whom the curator does not follow. The
  // position in this list sets both the number of boosts and their age.
  const boosters = [...PLACES.slice(10, 12).map(hostKey), memberNamed('alice').secretKey, hostKey(PLACES.at(-1)!)];
  for (const [index, key] of boosters.entries()) {
    const isStranger = index === boosters.length - 1;
    // With 28 vouched listings, the first booster takes positions 1, 3, 5 and so on (14), the
    // second 1, 4, 7 (9) and the third 1, 5, 9 (7). Position 1 is liked by all three and position
    // 0 by none. The stranger boosts just the last two.
    const liked = isStranger
      ? listings.slice(VOUCHED)
      : listings.slice(0, VOUCHED).filter((_, at) => at % (index + 2) === 1);
    // The time is fixed before the work starts, because it is part of the hashed data. Boosters
    // are three days apart, from one minute ago to nine days and one minute ago.
    yield await workFor({ ...buildBoostEvent(liked), created_at: nowSecs - index * 3 * DAY_SECS - 60 }, key);
  }
}

/** Replaces the app's own proof of work, which would keep this process running forever. */
async function workFor({ content, created_at, kind, tags }: EventTemplate, key: Uint8Array): Promise<NostrEvent> {
  const BITS = 18;
  const others = tags.filter(([name]) => name !== 'nonce');
  // The array is the serialization from which a Nostr event id is hashed. Splitting it at the
  // placeholder leaves the text before and after the nonce. The placeholder must not occur in the
  // tags or content, or part of the text would be lost.
  const [head = '', end = ''] = JSON.stringify([
    0,
    publicKeyOf(key),
    created_at,
    kind,
    [...others, ['nonce', 'NONCE', String(BITS)]],
    content,
  ]).split('NONCE');
  // The part before the nonce is hashed once. Each attempt continues from a copy, since a hash
  // object cannot be used again after `digest()`.
  const hashed = createHash('sha256').update(head);
  for (let nonce = 0; ; nonce++) {
    // The first four bytes, read as a big-endian number, must be below 2^14 = 16,384, which means
    // that the top 18 bits are zero. This takes about 262,000 attempts on average.
    if (hashed.copy().update(`${nonce}${end}`).digest().readUInt32BE() < 2 ** (32 - BITS)) {
      // Kind, time, tag order and content must equal what was hashed above, or the signed event
      // would get a different id without the leading zeros.
      return publish(key, kind, created_at, [...others, ['nonce', String(nonce), String(BITS)]], content);
    }
    // Lets timers and requests of this process run between batches of 3,000 attempts, since the
    // loop would otherwise block it until a nonce is found.
    if (nonce % 3_000 === 0) await setImmediate();
  }
}

const hex = (name: string): string => bytesToHex(fixedBytes(name));

/**
 * `created_at` comes after the spread, so the time given here wins over one that the request might
 * carry.
 */
const publishRequest = (key: Uint8Array, created_at: number, request: Omit<EventTemplate, 'created_at'>): NostrEvent =>
  signWithSecretKey({ ...request, created_at }, key, publicKeyOf(key));

const publish = (key: Uint8Array, kind: number, created_at: number, tags: string[][], content = ''): NostrEvent =>
  publishRequest(key, created_at, { kind, tags, content });

/**
 * Creates the community, its host's profile, the control editions, a greeting and the invite
 * bundle. Returns these events and the link that the listing advertises.
 */
async function writePlace(each: Place, { media, relays, site }: DirectoryPlaces) {
  // `original` is the place itself unless it copies another. A copy passes the original's salt and
  // owner key to `buildCommunity`, but has its own name and roots, and its own host signs the
  // events.
  const { channels, copies: original = each, description, host, name } = each;
  const key = hostKey(each);
  const signer = new SecretKeySigner(key);
  const owner = publicKeyOf(key);
  const secrets = {
    ownerSalt: fixedBytes(`salt of ${original.name}`),
    root: fixedBytes(`root of ${name}`),
    controlRoot: fixedBytes(`control root of ${name}`),
  };
  const community = buildCommunity(secrets, name, publicKeyOf(hostKey(original)), relays);
  const portrait = drawPortrait(owner);
  // Icon and banner are uploaded encrypted, while the profile picture below uses the same portrait
  // unencrypted. The banner number is 0 to 5: 'Slow Radio' has 10 characters and 'Bread Before
  // Six' 16, so both get number 4.
  const [icon, banner] = [await seal(media, portrait), await seal(media, drawBanner(name.length % 6))];
  const picture = media.put(portrait, 'image/png', owner);
  const own = [publish(key, 0, nowSeconds(), [], JSON.stringify({ name: host, picture }))];

  // Writes the first version of one entity. Each entity id may be written once per place, because
  // the version is fixed at 1.
  const write = async (vsk: string, entityId: Uint8Array, content: object) => {
    const rumor = buildControlEditionRumor({
      vsk,
      entityId,
      content: JSON.stringify(content),
      version: 1,
      binding: editionBindingKey(community.id),
      actorPubkey: owner,
      createdAtSecs: nowSeconds(),
    });
    own.push(await wrapControlEdition(rumor, controlWriteKey(community), signer));
  };
  await write(EDITION.metadata, community.id, { name, description, icon, banner, relays: [...relays] });
  for (const channel of channels) {
    // The greeting derives its channel id from the same text, so both have to change together.
    await write(EDITION.channel, fixedBytes(`${name} ${channel}`), { name: channel, private: false });
  }
  own.push(await greet(community, fixedBytes(`${name} ${channels[0]}`), owner, signer));

  // The secret signs the bundle and the token goes into it. The link carries the secret's public
  // key and the same token, so bundle and link must be built from the same pair.
  const link = {
    secret: fixedBytes(`link of ${name}`),
    token: fixedBytes(`token of ${name}`).slice(0, INVITE_TOKEN_BYTES),
  };
  // Takes the control root out of the material, so that the invite bundle does not hand it to
  // people who join.
  const { control_root: _, ...material } = joinMaterialFromCommunity(community, { relays: [...relays] });
  const bundle = { ...material, channels: [], description, icon, banner, creator_npub: owner, meta_v: 1 };
  own.push(await buildInviteBundleEvent(bundle, link.token, link.secret, nowSeconds()));
  return { own, inviteUrl: buildInviteLink(site, publicKeyOf(link.secret), link.token, relays) };
}

/** Writes a recent message in the channel. */
async function greet(community: Community, channel: Uint8Array, pubkey: Pubkey, signer: SecretKeySigner) {
  // The epoch used for the key is repeated in the message's tags, and the same stream key serves
  // for sealing and for wrapping.
  const stream = deriveChannelStreamKey(community.root, channel, community.rootEpoch);
  const tags = [
    ['channel', bytesToHex(channel)],
    ['epoch', String(community.rootEpoch)],
  ];
  const rumor = buildStreamRumor({ kind: CHAT_MESSAGE_KIND, content: 'Hello', tags, pubkey, ms: nowSeconds() * 1000 });
  return wrapStreamSeal(await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, signer), stream, nowSeconds());
}

/**
 * Kept for the life of the process, with at most six entries. The arrays are shared between
 * callers and must not be changed.
 */
const banners = new Map<number, Uint8Array>();
/** Drawing is slow, so some communities share a banner. */
function drawBanner(number: number): Uint8Array {
  const banner = banners.get(number) ?? drawPortrait(hex(`banner ${number}`));
  banners.set(number, banner);
  return banner;
}

/**
 * Uploads the encrypted bytes and returns what a reader needs to fetch, decrypt and check them:
 * address, key, nonce and the hash of the original image.
 */
async function seal(media: MediaServer, image: Uint8Array) {
  const picture = new File([new Uint8Array(image)], 'picture.png');
  const { file, key, nonce, originalHash: hash } = await encryptAttachmentFile(picture);
  const url = media.put(new Uint8Array(await file.arrayBuffer()), 'application/octet-stream', curatorPubkey());
  return { url, key, nonce, hash };
}
