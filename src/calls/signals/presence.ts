// Signals by which members tell each other who is in a channel's call, by which connection, and how they take part. The
// media server knows none of this.
//
// Members who use another messenger can also hold a call without the server, over a transport of their own. A member
// may then be present in two halves, one on the server and one on the other transport, which join and leave separately.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { normalizeBrokerUrl } from '#src/core/voice/brokers.ts';
import { DUPLICATED, singleTagValue } from '#src/community/protocol/blobs/single-tag.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { isWithinClockWindow } from '#src/community/sync/wire/watch-group-wraps.ts';
import type { BrokerOrigin, MediaIdentity, VoiceReaction } from '../types.ts';

export const VOICE_PRESENCE_KIND = 23_313;

/** A member who isn't heard from for this long counts as gone. */
export const PRESENCE_LIFETIME_MS = 90_000;

const MAX_IDENTITIES = 4;
const MAX_IDENTITY_LENGTH = 128;
const MAX_BROKER_LENGTH = 512;
const MAX_TRANSPORT_LENGTH = 32;
const MAX_EMOJI_BYTES = 64;
const SCREEN_SHARE = 'screen-share';

type Tags = readonly (readonly string[])[];

export interface VoicePresence {
  readonly author: Pubkey;
  readonly status: 'joined' | 'left';
  readonly identity?: MediaIdentity;
  readonly identities: readonly MediaIdentity[];
  readonly screenShareIdentities: readonly MediaIdentity[];
  readonly broker?: BrokerOrigin;
  readonly hand: boolean;
  readonly recording: boolean;
  readonly noRecord: boolean;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly screen: boolean;
  readonly camera: boolean;
  readonly transport?: string;
  /** The transport whose call this member relays into the room. */
  readonly bridge?: string;
  /** Set if only this half of the member leaves. */
  readonly leaves?: VoiceLeave;
  readonly ms: number;
  readonly rumorId: string;
}

export type VoiceLeave = { readonly transport: string } | { readonly identity: MediaIdentity };

type HeardPresence = VoicePresence & { readonly heardAt: number };

export interface OtherTransport {
  readonly transport: string;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly ms: number;
  readonly heardAt: number;
}

/** All that is known about one member. */
export interface VoiceRosterEntry extends HeardPresence {
  /** When the session began: by the member's clock, and when this device first heard of it. */
  readonly sinceMs: number;
  readonly sinceHeard: number;
  readonly serverMuted?: boolean;
  readonly serverDeafened?: boolean;
  readonly mutedAt?: number;
  readonly deafenedAt?: number;
  /** When one of the halves left. */
  readonly leftMs?: number;
  /** The half on the media server, if the entry itself describes another transport. */
  readonly brokered?: HeardPresence;
  readonly other?: OtherTransport;
}

export type VoicePresenceMap = Map<Pubkey, VoiceRosterEntry>;

export interface PresenceState {
  readonly hand: boolean;
  readonly recording: boolean;
  readonly noRecord: boolean;
  readonly muted: boolean;
  readonly screen: boolean;
  readonly camera: boolean;
  /** Identities of connections that only carry a shared screen. */
  readonly additionalIdentities: readonly MediaIdentity[];
}

/** The tags that follow the channel and epoch tags. A "left" signal has none. */
export function voicePresenceTags(
  status: VoicePresence['status'],
  identity: MediaIdentity | undefined,
  broker: BrokerOrigin | undefined,
  state: PresenceState,
): string[][] {
  if (status === 'left') return [];
  const extra = new Set(state.additionalIdentities);
  extra.delete(identity ?? '');
  return [
    ...(identity ? [['identity', identity], ...Array.from(extra, (each) => ['identity', each, SCREEN_SHARE])] : []),
    ...(broker ? [['broker', broker]] : []),
    ...(state.hand ? [['hand', '1']] : []),
    ...(state.recording ? [['recording', '1']] : []),
    ...(state.noRecord ? [['norecord', '1']] : []),
    ...(state.muted ? [['muted']] : []),
    ...(state.screen ? [['video', 'screen']] : []),
    ...(state.camera ? [['video', 'camera']] : []),
  ];
}

export function parseVoicePresence({
  author,
  content,
  kind,
  ms,
  rumorId,
  tags,
}: PlainRumor): VoicePresence | undefined {
  if (kind !== VOICE_PRESENCE_KIND || (content !== 'joined' && content !== 'left')) return undefined;
  const identities = identitiesOf(tags);
  const identity = identities[0];
  const nothing = { identities: [], screenShareIdentities: [], ...NO_FLAGS };
  const transport = transportOf(tags);
  if (transport === MALFORMED) return undefined;
  if (content === 'left') {
    const leaves = transport ? { transport } : identity ? { identity } : undefined;
    return { author, status: content, ...nothing, ...(leaves && { leaves }), ms, rumorId };
  }
  if (!(identity || transport) || (transport === 'iroh' && !hasEndpoint(tags))) return undefined;
  const bridge = transport ? undefined : singleTagValue(tags, 'bridge');
  const broker = brokerOf(tags);
  return {
    author,
    status: content,
    ...(identity && { identity }),
    identities,
    screenShareIdentities: screenSharesAmong(identities, tags),
    ...(broker && { broker }),
    ...flagsOf(tags),
    ...(transport && { transport }),
    ...(typeof bridge === 'string' && bridge && { bridge: cutName(bridge) }),
    ms,
    rumorId,
  };
}

const identitiesOf = (tags: Tags): MediaIdentity[] => {
  const values = tags.flatMap(([name, value]) => (name === 'identity' && isIdentity(value) ? value : []));
  return [...new Set(values)].slice(0, MAX_IDENTITIES);
};

const isIdentity = (value: unknown): value is MediaIdentity =>
  typeof value === 'string' && value.length > 0 && value.length <= MAX_IDENTITY_LENGTH;

function screenSharesAmong([first, ...others]: readonly MediaIdentity[], tags: Tags): MediaIdentity[] {
  const marked = new Set(
    tags.flatMap(([name, value, role]) => (name === 'identity' && role === SCREEN_SHARE ? value : [])),
  );
  return others.filter((identity) => identity !== first && marked.has(identity));
}

function brokerOf(tags: Tags): BrokerOrigin | undefined {
  const named = tags.find(([name]) => name === 'broker')?.[1];
  return typeof named === 'string' && named.length <= MAX_BROKER_LENGTH ? normalizeBrokerUrl(named) : undefined;
}

const NO_FLAGS = {
  hand: false,
  recording: false,
  noRecord: false,
  muted: false,
  deafened: false,
  screen: false,
  camera: false,
};

function flagsOf(tags: Tags): typeof NO_FLAGS {
  const has = (name: string, value?: string) =>
    tags.some((tag) => tag[0] === name && (value === undefined || tag[1] === value));
  const deafened = has('deafened');
  return {
    hand: has('hand', '1'),
    recording: has('recording', '1'),
    noRecord: has('norecord', '1'),
    muted: deafened || has('muted'),
    deafened,
    screen: has('video', 'screen'),
    camera: has('video', 'camera'),
  };
}

const cutName = (name: string): string => Array.from(name).slice(0, MAX_TRANSPORT_LENGTH).join('');

/** A signal that contradicts itself is ignored entirely. */
const MALFORMED: unique symbol = Symbol('malformed');

/** Returns `undefined` for the media server. */
function transportOf(tags: Tags): string | typeof MALFORMED | undefined {
  const named = tags.filter(([name]) => name === 'transport');
  if (named.length > 1 || named.some((tag) => tag.length < 2)) return MALFORMED;
  return cutName(named[0]?.[1] ?? '') || undefined;
}

function hasEndpoint(tags: Tags): boolean {
  const endpoint = singleTagValue(tags, 'endpoint');
  const isNamed = typeof endpoint === 'string' && /^[0-9a-f]{64}$/i.test(endpoint);
  return isNamed && singleTagValue(tags, 'relay') !== DUPLICATED;
}

export const isVoiceEntryLive = ({ heardAt }: { readonly heardAt: number }, nowMs: number): boolean =>
  nowMs - heardAt < PRESENCE_LIFETIME_MS;

const isPresent = (entry: VoiceRosterEntry | undefined, nowMs: number): entry is VoiceRosterEntry =>
  entry?.status === 'joined' && isVoiceEntryLive(entry, nowMs);

/** The member's half on the media server. */
function brokeredHalf(entry: VoiceRosterEntry, nowMs: number): HeardPresence | undefined {
  const half = entry.transport ? entry.brokered : entry;
  return half?.status === 'joined' && half.identity && isVoiceEntryLive(half, nowMs) ? half : undefined;
}

/** The member's half in the call without a media server. */
function otherTransportHalf(entry: VoiceRosterEntry, nowMs: number): OtherTransport | undefined {
  if (entry.status !== 'joined') return undefined;
  const half = entry.transport ? otherTransportSummary(entry, entry.heardAt) : entry.other;
  return half && isVoiceEntryLive(half, nowMs) ? half : undefined;
}

const otherTransportSummary = (
  { deafened, ms, muted, transport = '' }: VoicePresence,
  heardAt: number,
): OtherTransport => ({ transport, muted, deafened, ms, heardAt });

/** Returns whether the map has changed. Signals may arrive late, twice and in any order. */
export function applyVoicePresence(map: VoicePresenceMap, presence: VoicePresence, nowMs: number): boolean {
  if (!isWithinClockWindow(presence.ms, nowMs)) return false;
  if (presence.status === 'joined' && presence.identity && presence.transport) {
    const { broker: _, identity: __, ...onTransport } = presence;
    const { transport: ___, ...onServer } = presence;
    const changes = [onServer, { ...onTransport, identities: [], screenShareIdentities: [] }].map((half) =>
      applyVoicePresence(map, half, nowMs),
    );
    return changes.includes(true);
  }
  const entry = map.get(presence.author);
  const next = nextEntry(entry, presence, nowMs);
  if (!next) return false;
  map.set(presence.author, next);
  return true;
}

/** Returns `undefined` if the presence adds nothing new. */
function nextEntry(
  entry: VoiceRosterEntry | undefined,
  presence: VoicePresence,
  nowMs: number,
): VoiceRosterEntry | undefined {
  const present = isPresent(entry, nowMs) ? entry : undefined;
  const isJoining = presence.status === 'joined';
  if (present && presence.leaves) {
    const rest = applyVoiceLeave(present, presence, nowMs);
    if (rest === 'stale') return undefined;
    if (rest) return rest;
  }
  if (isJoining && present?.leftMs !== undefined && presence.ms <= present.leftMs) {
    const half = presence.transport ? otherTransportHalf(present, nowMs) : brokeredHalf(present, nowMs);
    // The signal was sent before that half left.
    if (!half) return undefined;
  }
  if (entry && entry.ms >= presence.ms)
    return present && isJoining ? withOlderHalf(present, presence, nowMs) : undefined;
  const heard = { ...presence, heardAt: nowMs };
  if (!present || !isJoining) return { ...heard, sinceMs: presence.ms, sinceHeard: nowMs };
  const brokered = presence.transport ? brokeredHalf(present, nowMs) : undefined;
  const other = presence.transport ? undefined : otherTransportHalf(present, nowMs);
  return { ...heard, ...sessionOf(present), ...(brokered && { brokered }), ...(other && { other }) };
}

/** The fields that a member keeps for a whole session. */
const sessionOf = (entry: VoiceRosterEntry) => ({
  sinceMs: entry.sinceMs,
  sinceHeard: entry.sinceHeard,
  ...(entry.serverMuted !== undefined && { serverMuted: entry.serverMuted }),
  ...(entry.serverDeafened !== undefined && { serverDeafened: entry.serverDeafened }),
  ...(entry.mutedAt !== undefined && { mutedAt: entry.mutedAt }),
  ...(entry.deafenedAt !== undefined && { deafenedAt: entry.deafenedAt }),
  ...(entry.leftMs !== undefined && { leftMs: entry.leftMs }),
});

/** An older presence can still add the half that isn't known yet. */
function withOlderHalf(entry: VoiceRosterEntry, presence: VoicePresence, nowMs: number): VoiceRosterEntry | undefined {
  if (Boolean(entry.transport) === Boolean(presence.transport) || presence.ms < entry.sinceMs) return undefined;
  const known = presence.transport ? entry.other : entry.brokered;
  if (known && known.ms >= presence.ms) return undefined;
  return presence.transport
    ? { ...entry, other: otherTransportSummary(presence, nowMs) }
    : { ...entry, brokered: { ...presence, heardAt: nowMs } };
}

/** Returns what remains of the member after one half has left, or `undefined` if nothing does. */
function applyVoiceLeave(
  entry: VoiceRosterEntry,
  { leaves, ms }: VoicePresence,
  nowMs: number,
): VoiceRosterEntry | 'stale' | undefined {
  const brokered = brokeredHalf(entry, nowMs);
  const other = otherTransportHalf(entry, nowMs);
  const kept = { ...sessionOf(entry), leftMs: ms };
  if (leaves && 'transport' in leaves) {
    if (other?.transport !== leaves.transport || ms <= other.ms) return 'stale';
    if (!brokered) return undefined;
    const { brokered: _, other: __, ...rest } = brokered as VoiceRosterEntry;
    return { ...rest, ...kept };
  }
  if (brokered?.identity !== leaves?.identity || !brokered || ms <= brokered.ms) return 'stale';
  if (!other) return undefined;
  const { author, rumorId } = entry;
  const nothing = { identities: [], screenShareIdentities: [], ...NO_FLAGS };
  return { author, status: 'joined', ...nothing, ...other, rumorId, ...kept };
}

/** Returns whether the member has just joined, or joined again by another connection. */
export function isNewVoiceJoin(entry: VoiceRosterEntry | undefined, presence: VoicePresence, nowMs: number): boolean {
  if (presence.status === 'left') return false;
  if (!isPresent(entry, nowMs)) return true;
  if (!presence.identity) return entry.transport !== undefined && entry.transport !== presence.transport;
  return brokeredHalf(entry, nowMs)?.identity !== presence.identity;
}

/** Keeps members who have just left, because a late copy of an older signal would bring them back. */
export function pruneVoiceEntries(map: VoicePresenceMap, nowMs: number): void {
  for (const [author, entry] of map) {
    if (!isVoiceEntryLive(entry, nowMs) && !isWithinClockWindow(entry.ms, nowMs)) map.delete(author);
  }
}

/** Call this while no signals can be received, so that nobody counts as gone just because of that. */
export function holdVoiceEntries(map: VoicePresenceMap, nowMs: number): void {
  const held = <Half extends { readonly heardAt: number }>(half: Half): Half =>
    isVoiceEntryLive(half, nowMs) ? { ...half, heardAt: nowMs } : half;
  for (const [author, entry] of map) {
    const { brokered, other } = entry;
    map.set(author, {
      ...held(entry),
      ...(brokered && { brokered: held(brokered) }),
      ...(other && { other: held(other) }),
    });
  }
}

/** A member in the media server's room. */
export interface VoicePresent {
  readonly author: Pubkey;
  readonly identity: MediaIdentity;
  readonly broker?: BrokerOrigin;
  readonly screenShareIdentities: readonly MediaIdentity[];
  readonly hand: boolean;
  readonly recording: boolean;
  readonly noRecord: boolean;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly screen: boolean;
  readonly camera: boolean;
  readonly serverMuted: boolean;
  readonly serverDeafened: boolean;
  /** The other transport by which the member also takes part. */
  readonly alsoOn?: string;
  /** The same transport, if the member relays its call into the room. */
  readonly bridge?: string;
  readonly ms: number;
}

/** A member who can't be heard here, or only through a bridge. */
export interface OtherTransportMember {
  readonly author: Pubkey;
  readonly transport: string;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly serverMuted: boolean;
  readonly serverDeafened: boolean;
  readonly ms: number;
}

/** Which members claim each connection as theirs. */
export type Claims = ReadonlyMap<MediaIdentity, readonly Pubkey[]>;

export interface VoiceRoster {
  readonly present: readonly VoicePresent[];
  readonly claims: Pick<Claims, 'get' | 'has'>;
  readonly otherTransport: readonly OtherTransportMember[];
}

export const EMPTY_VOICE_ROSTER: VoiceRoster = { present: [], claims: new Map(), otherTransport: [] };

/** What the roster says about one member. */
export interface RosterMember {
  /** Undefined if the member only takes part by another transport. */
  readonly present?: VoicePresent;
  readonly other?: OtherTransportMember;
  readonly identities: readonly MediaIdentity[];
}

/** Returns `undefined` if the member isn't in the call. */
export function readRosterMember(entry: VoiceRosterEntry, nowMs: number): RosterMember | undefined {
  if (!isPresent(entry, nowMs)) return undefined;
  const { author, ms, serverDeafened = false, serverMuted = false } = entry;
  const brokered = brokeredHalf(entry, nowMs);
  const other = otherTransportHalf(entry, nowMs);
  if (brokered?.identity) {
    const present = {
      author,
      identity: brokered.identity,
      ...(brokered.broker && { broker: brokered.broker }),
      screenShareIdentities: brokered.screenShareIdentities,
      hand: brokered.hand,
      recording: brokered.recording,
      noRecord: brokered.noRecord,
      muted: brokered.muted,
      deafened: brokered.deafened,
      screen: brokered.screen,
      camera: brokered.camera,
      serverMuted,
      serverDeafened,
      ...(other && { alsoOn: other.transport }),
      ...(other && brokered.bridge === other.transport && { bridge: other.transport }),
      ms,
    };
    return { present, identities: brokered.identities };
  }
  if (!other) return undefined;
  const { deafened, muted, transport } = other;
  return { other: { author, transport, muted, deafened, serverMuted, serverDeafened, ms }, identities: [] };
}

/** Members keep the order of the entries: that in which this device first heard of them. */
export function buildVoiceRoster(
  entries: Iterable<VoiceRosterEntry>,
  nowMs: number,
  read: typeof readRosterMember = readRosterMember,
): VoiceRoster & { readonly claims: Claims } {
  const present: VoicePresent[] = [];
  const otherTransport: OtherTransportMember[] = [];
  const claims = new Map<MediaIdentity, Pubkey[]>();
  for (const entry of entries) {
    const member = read(entry, nowMs);
    if (member?.present) present.push(member.present);
    if (member?.other) otherTransport.push(member.other);
    for (const identity of member?.identities ?? []) {
      const authors = claims.get(identity);
      if (authors) authors.push(entry.author);
      else claims.set(identity, [entry.author]);
    }
  }
  return { present, claims, otherTransport };
}

/** The member who owns a connection. Returns `undefined` if two claimed it first. */
export function claimedAuthor({ claims }: Pick<VoiceRoster, 'claims'>, identity: MediaIdentity): Pubkey | undefined {
  const authors = claims.get(identity);
  return authors?.length === 1 ? authors[0] : undefined;
}

export function isScreenShareIdentity(roster: VoiceRoster, identity: MediaIdentity): boolean {
  const owner = claimedAuthor(roster, identity);
  const member = owner && roster.present.find(({ author }) => author === owner);
  return member?.screenShareIdentities.includes(identity) ?? false;
}

/** Transports whose participants can be heard in the room. */
export const bridgeTransports = ({ present }: VoiceRoster): ReadonlySet<string> =>
  new Set(present.flatMap(({ bridge }) => bridge ?? []));

export const voiceReactionTag = (emoji: string, nonce: string): string[] => ['react', emoji, nonce];

export function parseVoiceReaction({ author, kind, ms, tags }: PlainRumor): VoiceReaction | undefined {
  const [, emoji = '', nonce = ''] = (kind === VOICE_PRESENCE_KIND && tags.find(([name]) => name === 'react')) || [];
  const isShort = new TextEncoder().encode(emoji).length <= MAX_EMOJI_BYTES;
  return emoji && isShort && isIdentity(nonce) ? { author, emoji, nonce, ms } : undefined;
}
