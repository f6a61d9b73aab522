// Receives the signals of a channel's call, and keeps track of who is in it.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { every, nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { onRelaySocketOpen } from '#src/core/relay/relay-pool.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { checkChannelBinding } from '#src/community/protocol/codec/channel-binding.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { canJoinVoiceChannel } from '#src/community/protocol/rules/voice-access.ts';
import type { Community, CommunityChannel, ControlState, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { deferredFoldOf, subscribeDeferredFolds } from '#src/community/sync/control/deferred-folds.ts';
import { isWithinClockWindow, watchGroupWraps } from '#src/community/sync/wire/watch-group-wraps.ts';
import { ClaimOrder } from './claim-order.ts';
import {
  applyVoiceDirective,
  directiveApplies,
  parseVoiceDirective,
  permissionForVoiceVerb,
  VOICE_DIRECTIVE_KIND,
} from './directives.ts';
import {
  applyVoicePresence,
  buildVoiceRoster,
  EMPTY_VOICE_ROSTER,
  isNewVoiceJoin,
  parseVoicePresence,
  parseVoiceReaction,
  PRESENCE_LIFETIME_MS,
  pruneVoiceEntries,
  type VoiceRoster,
  type VoiceRosterEntry,
} from './presence.ts';
import { RosterMembers } from './roster-members.ts';
import {
  emitVoiceDirective,
  emitVoiceJoin,
  emitVoiceLeave,
  emitVoiceReaction,
  voicePresenceMapFor,
} from './voice-events.ts';

type Pool = Pick<RelayPool, 'relay'>;

const CHECK_MS = PRESENCE_LIFETIME_MS / 6;
/**
 * Each change renders the people in the call, and any member can cause any number of changes. So after a change, others
 * wait this long: longer if there are more people than lists show.
 */
const PAUSE_MS = 250;
const CROWD = 50;
const CROWDED_PAUSE_MS = 1_000;
/** A component that mounts again releases the watch for a moment. */
const LINGER_MS = 1_000;

const MAX_EARLY_ORDERS = 32;

/** By the public key of the channel's stream. */
const watches = new Map<Pubkey, RosterWatch>();

/** The community's state as the UI currently shows it, or `undefined` while it isn't known. */
export const shownControlState = ({ idHex }: Pick<Community, 'idHex'>): ControlState | undefined =>
  deferredFoldOf(foldStateKey(idHex)) as ControlState | undefined;

/** Returns the same object until something in it changes. Empty while nobody watches the channel. */
export const voiceRosterOf = ({ current }: Pick<CommunityChannel, 'current'>): VoiceRoster =>
  watches.get(current.group.pk)?.roster ?? EMPTY_VOICE_ROSTER;

export function watchVoiceRoster(
  pool: Pool,
  community: Community,
  channel: CommunityChannel,
  onChange: () => void,
): Release {
  const { pk } = channel.current.group;
  let watch = watches.get(pk);
  if (!watch?.isFor(community)) {
    watch?.close();
    watches.set(pk, (watch = new RosterWatch(pool, community, channel, watch)));
  }
  return watch.add(onChange);
}

class RosterWatch {
  roster: VoiceRoster;
  readonly #community: Community;
  readonly #channel: CommunityChannel;
  readonly #listeners: Listeners;
  readonly #releases: readonly Release[];
  /** Each relay delivers its own copy of a signal. */
  readonly #seen = new Map<string, number>();
  /**
   * Orders whose targets aren't in the call yet, by rumor id. If too many signals arrive, the latest are opened first.
   */
  readonly #earlyOrders = new BoundedMap<string, OpenedRumorRow>(MAX_EARLY_ORDERS);
  readonly #claims: ClaimOrder;
  readonly #members = new RosterMembers();
  /** Whether people may join, as long as the community's state is the same. */
  readonly #welcome = new Map<Pubkey, boolean>();
  #state: ControlState | undefined;
  #linger: ReturnType<typeof setTimeout> | undefined;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #isOutdated = false;

  constructor(pool: Pool, community: Community, channel: CommunityChannel, former?: RosterWatch) {
    this.#community = community;
    this.#channel = channel;
    this.#listeners = former ? former.#listeners : new Listeners();
    this.roster = former ? former.roster : EMPTY_VOICE_ROSTER;
    this.#claims = former ? former.#claims : new ClaimOrder();
    this.#claims.begin();
    const { group } = channel.current;
    this.#releases = [
      lendStreamAuthKeys([group], community.relays),
      ...community.relays.map((url) =>
        watchGroupWraps(pool, url, group, (signal, _, isEarly) => this.#receive(signal, isEarly)),
      ),
      every(CHECK_MS, () => this.#rebuild()),
      onRelaySocketOpen((url) => {
        if (community.relays.some((relay) => relay === url)) this.#listenAgain();
      }),
      subscribeDeferredFolds(() => {
        // A ban takes effect at once.
        if (shownControlState(community) !== this.#state) this.#rebuild();
      }),
    ];
    this.#rebuild();
  }

  isFor({ relays }: Community): boolean {
    return relays.join() === this.#community.relays.join();
  }

  add(onChange: () => void): Release {
    clearTimeout(this.#linger);
    const release = this.#listeners.subscribe(onChange);
    return () => {
      release();
      if (this.#listeners.size > 0) return;
      const { pk } = this.#channel.current.group;
      clearTimeout(this.#linger);
      this.#linger = setTimeout(() => {
        const present = watches.get(pk);
        if (!present || present.#listeners.size > 0) return;
        present.close();
        watches.delete(pk);
      }, LINGER_MS);
    };
  }

  close(): void {
    clearTimeout(this.#linger);
    clearTimeout(this.#pause);
    for (const release of this.#releases) release();
  }

  /** After a long time without relays, this device knows as little as one that has just joined. */
  #listenAgain(): void {
    this.#rebuild();
    this.#claims.begin();
  }

  #rebuildSoon(): void {
    this.#isOutdated = true;
    if (this.#pause !== undefined) return;
    this.#rebuild();
    const { otherTransport, present } = this.roster;
    const isCrowded = present.length + otherTransport.length > CROWD;
    this.#pause = setTimeout(
      () => {
        this.#pause = undefined;
        if (this.#isOutdated) this.#rebuildSoon();
      },
      isCrowded ? CROWDED_PAUSE_MS : PAUSE_MS,
    );
  }

  #rebuild(): void {
    this.#isOutdated = false;
    const now = nowMs();
    const { idHex, isPrivate, current } = this.#channel;
    for (const [id, ms] of this.#seen) if (!isWithinClockWindow(ms, now)) this.#seen.delete(id);
    const map = voicePresenceMapFor(current.group.pk);
    pruneVoiceEntries(map, now);
    const state = shownControlState(this.#community);
    if (state !== this.#state || this.#welcome.size > map.size) this.#welcome.clear();
    this.#state = state;
    const isWelcome = ({ author }: VoiceRosterEntry) => {
      const known = this.#welcome.get(author);
      if (known !== undefined) return known;
      const mayJoin = canJoinVoiceChannel(state, idHex, isPrivate, author);
      this.#welcome.set(author, mayJoin);
      return mayJoin;
    };
    this.#members.keep(map);
    const built = buildVoiceRoster([...map.values()].filter(isWelcome), now, this.#members.read);
    const roster = { ...built, claims: this.#claims.firstOf(built.claims) };
    if (isSameRoster(roster, this.roster)) return;
    this.roster = roster;
    this.#listeners.notify();
  }

  #receive(signal: OpenedRumorRow, isEarly: boolean): void {
    if (isEarly) this.#claims.loseOrder();
    const { current, idHex } = this.#channel;
    if (signal.sealKind !== ENCRYPTED_SEAL_KIND || this.#seen.has(signal.rumorId)) return;
    try {
      checkChannelBinding(signal, idHex, current.epoch);
    } catch {
      return; // It has nothing to do with this call.
    }
    if (signal.kind !== VOICE_DIRECTIVE_KIND) this.#note(signal);
    // An order that couldn't be applied isn't marked as seen: when the next copy arrives, the community's state may be
    // loaded or the target present.
    else if (!this.#obey(signal)) return;
    this.#seen.set(signal.rumorId, signal.ms);
  }

  #obey(rumor: OpenedRumorRow): boolean {
    const directive = parseVoiceDirective(rumor);
    const state = shownControlState(this.#community);
    if (!directive || !state || state.banned.has(directive.author)) return false;
    const { author, ms, target, verb } = directive;
    if (!canActOnMember(state.roster, author, state.ownerHex, target, permissionForVoiceVerb(verb))) return false;
    const { pk } = this.#channel.current.group;
    const map = voicePresenceMapFor(pk);
    const now = nowMs();
    if (!directiveApplies(map.get(target), ms, now)) {
      this.#earlyOrders.set(rumor.rumorId, rumor);
      return false;
    }
    const isChanged = applyVoiceDirective(map, directive, now);
    if (isChanged) this.#rebuild();
    if (isChanged || verb === 'move' || verb === 'disconnect') emitVoiceDirective(this.#channel, directive);
    return true;
  }

  #note(rumor: OpenedRumorRow): void {
    const presence = parseVoicePresence(rumor);
    if (!presence) return;
    const { pk } = this.#channel.current.group;
    const map = voicePresenceMapFor(pk);
    const now = nowMs();
    const isNew = isNewVoiceJoin(map.get(presence.author), presence, now);
    if (applyVoicePresence(map, presence, now)) {
      this.#claims.note(presence);
      this.#rebuildSoon();
      if (isNew) {
        for (const order of this.#earlyOrders.values()) this.#receive(order, false);
        emitVoiceJoin(pk, presence.author);
      }
      if (presence.status === 'left') emitVoiceLeave(pk, presence.author);
    }
    const reaction = parseVoiceReaction(rumor);
    const { idHex, isPrivate } = this.#channel;
    const isWelcome = canJoinVoiceChannel(shownControlState(this.#community), idHex, isPrivate, presence.author);
    if (reaction && isWelcome && isWithinClockWindow(reaction.ms, now)) emitVoiceReaction(pk, reaction);
  }
}

/** Members are the same objects until something in them changes, and claims only change with them. */
const isSameRoster = (a: VoiceRoster, b: VoiceRoster): boolean =>
  isSameList(a.present, b.present) && isSameList(a.otherTransport, b.otherTransport);

const isSameList = (a: readonly object[], b: readonly object[]): boolean =>
  a.length === b.length && a.every((member, at) => member === b[at]);
