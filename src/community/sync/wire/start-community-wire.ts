// Handles what the live subscription delivers for the account's communities.
import { nowMs, onClockCorrected, sleep } from '#src/core/clock.ts';
import { activeSinceSecs } from '#src/core/config/active-account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { perfMark, perfSample } from '#src/core/debug/performance-timeline.ts';
import { groupBy } from '#src/core/group-by.ts';
import { parkedScope } from '#src/core/names/wire-scopes.ts';
import { GIFT_WRAP_KINDS } from '#src/core/relay/relay-frames.ts';
import { Listeners } from '#src/core/listeners.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { dispatchNotifyCandidates, setNotifyCandidateFilter } from '#src/core/wire/notify-candidates.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import type { WireOutcome, WireSource } from '#src/core/wire/types.ts';
import { setWireInputs } from '#src/core/wire/wire-inputs.ts';
import { filterUnseenPlaneWraps } from '../store/seen-wraps.ts';
import { loadParkedWraps, parkWraps, removeParkedWraps } from '../store/parked-wraps.ts';
import { wireNotifyGate } from './channel-silence.ts';
import { guestbookChecked, keyCheckOf } from './check-keys.ts';
import { indexStreams, type StreamIndex, streamWireInputs } from './followed-streams.ts';
import { takeChannelWraps } from './take-channel-wraps.ts';
import { takePlaneWraps } from './take-plane-wraps.ts';
import type { FollowedStreams, WireChannelInput, WirePlaneInput } from './types.ts';
import { WaitingWraps } from './waiting-wraps.ts';

const FEATURE = 'communities';
const PARKED_WAIT_MS = 300;
const SOON_MS = 100;

const NOTHING: FollowedStreams = { channels: [], planes: [] };

let index = indexStreams(NOTHING);
const changes = new Listeners();

/** The followed channels of all communities. Stays the same array while they are unchanged. */
let followed = NOTHING.channels;
const channelChanges = new Listeners();
export const followedChannels = (): FollowedStreams['channels'] => followed;
export const onFollowedChannelsChange = (listener: () => void): Release => channelChanges.subscribe(listener);

/** Replaces the followed streams. Takes effect once `startCommunityWire` has run. */
export function followStreams(streams: FollowedStreams): void {
  const before = addressesOf(index);
  index = indexStreams(streams);
  setWireInputs(FEATURE, streamWireInputs(streams));
  if (followed !== streams.channels) {
    followed = streams.channels;
    channelChanges.notify();
  }
  if (addressesOf(index).join() !== before.join()) changes.notify();
}

export function startCommunityWire(self: Pubkey): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let startSecs = activeSinceSecs();
  let isOpen = true;
  const waitingFor = (streams: StreamIndex) =>
    new WaitingWraps(
      async (wrap) => {
        const guestbook = guestbookAt(streams, wrap.pubkey);
        if (guestbook) await guestbookChecked(guestbook.communityIdHex, [wrap]);
        else await keyCheckOf(communityWrittenIn(streams, wrap.pubkey));
      },
      async (wraps) => {
        if (!isOpen) return false;
        // Uses the keys from when the wraps arrived, since others may have replaced them long ago.
        const outcome = await takeWraps(wraps, streams, self, { live: false }, startSecs);
        announceWireScopes(outcome.scopes ?? []);
        dispatchNotifyCandidates(outcome.candidates ?? []);
        return !outcome.incomplete;
      },
    );
  let waiting = { streams: index, wraps: waitingFor(index) };
  const take = async (wraps: readonly NostrEvent[], source: WireSource): Promise<WireOutcome> => {
    const early = new Set(wraps.filter(({ pubkey }) => keyCheckOf(communityWrittenIn(index, pubkey)) !== undefined));
    if (early.size === 0) return takeWraps(wraps, index, self, source, startSecs);
    if (waiting.streams !== index) waiting = { streams: index, wraps: waitingFor(index) };
    // Each community has its own check, and of the guestbooks, only those of former roots wait for the member list.
    // Messages aren't to wait until entries are stored, nor for what another relay has falsified.
    const nameOf = ({ pubkey }: NostrEvent) =>
      `${source.relay} ${index.planeByPk.has(pubkey) ? pubkey : communityWrittenIn(index, pubkey)}`;
    // Doesn't block, because the news about keys arrives through this function too.
    for (const [name, held] of groupBy(early, nameOf)) {
      const taken = waiting.wraps.add(name, held).then((areStored) => (areStored ? undefined : source.onLost?.()));
      source.onDelayed?.(taken);
    }
    const others = wraps.filter((wrap) => !early.has(wrap));
    return takeWraps(others, index, self, source, startSecs);
  };
  const openParkedSoon = () => {
    clearTimeout(timer);
    // Wraps that can't be opened or stored now stay parked until the next attempt.
    timer = setTimeout(() => void openParked(addressesOf(index), take).catch(() => {}), PARKED_WAIT_MS);
  };
  const releases = [
    // Relay time may only be known later.
    onClockCorrected((byMs) => {
      startSecs += Math.round(byMs / 1000);
    }),
    registerWireHandler('streams', {
      accepts: ({ kind, pubkey }) =>
        GIFT_WRAP_KINDS.has(kind) && (index.channelByPk.has(pubkey) || index.planeByPk.has(pubkey)),
      take,
    }),
    registerWireHandler('strays', {
      accepts: ({ kind }) => GIFT_WRAP_KINDS.has(kind),
      async take(wraps) {
        await parkWraps(wraps);
        return { scopes: wraps.map(({ pubkey }) => parkedScope(pubkey)) };
      },
    }),
    setNotifyCandidateFilter((candidate) =>
      wireNotifyGate(index.channelById.get(candidate.channelIdHex as ChannelId), candidate, nowMs()),
    ),
    changes.subscribe(openParkedSoon),
  ];
  openParkedSoon();
  return () => {
    isOpen = false;
    clearTimeout(timer);
    for (const release of releases.splice(0)) release();
    followStreams(NOTHING);
  };
}

/**
 * The community whose members have written this. `undefined` for new keys, which don't have to wait for the key check.
 * Code that follows new keys reads the control entries itself.
 */
function communityWrittenIn({ channelByPk, planeByPk }: StreamIndex, pubkey: string): CommunityId | undefined {
  const plane = planeByPk.get(pubkey);
  const isHeld = plane && plane.plane !== 'rekey';
  return isHeld ? plane.communityIdHex : channelByPk.get(pubkey)?.communityIdHex;
}

function guestbookAt({ planeByPk }: StreamIndex, pubkey: string): WirePlaneInput | undefined {
  const plane = planeByPk.get(pubkey);
  return plane?.plane === 'guestbook' ? plane : undefined;
}

async function takeWraps(
  wraps: readonly NostrEvent[],
  { channelByPk, planeByPk }: StreamIndex,
  self: Pubkey,
  source: WireSource,
  startSecs: number,
): Promise<WireOutcome> {
  const presentOf = (input: WireChannelInput) => index.channelById.get(input.channel.idHex) ?? input;
  const takePlane = async (input: WirePlaneInput, group: readonly NostrEvent[]): Promise<WireOutcome> => {
    const taking = takePlaneWraps(input, group);
    if (!source.live || !source.onDelayed || input.plane === 'rekey') return taking;
    // There can be thousands of entries, and after a change of keys, app data waits for the member list. The next
    // messages don't.
    const outcome = await Promise.race([taking, sleep(SOON_MS)]);
    if (outcome) return outcome;
    const settle = ({ incomplete, scopes = [] }: WireOutcome) => {
      if (incomplete) source.onLost?.();
      announceWireScopes(scopes);
    };
    source.onDelayed(taking.then(settle, source.onLost));
    return {};
  };
  const outcomes = await Promise.all([
    takeChannelWraps(groupWraps(wraps, channelByPk), presentOf, self, source, startSecs),
    ...[...groupWraps(wraps, planeByPk)].map(([input, group]) => takePlane(input, group)),
  ]);
  return {
    scopes: outcomes.flatMap(({ scopes = [] }) => [...scopes]),
    candidates: outcomes.flatMap(({ candidates = [] }) => candidates),
    incomplete: outcomes.some(({ incomplete }) => incomplete),
  };
}

/** Opens wraps that arrived before their keys. They are old, so they cause no notifications. */
async function openParked(
  addresses: readonly Pubkey[],
  take: (wraps: readonly NostrEvent[], source: WireSource) => Promise<WireOutcome>,
): Promise<void> {
  const startMs = performance.now();
  const wraps = await loadParkedWraps(addresses);
  if (wraps.length === 0) return;
  perfMark('wire.parked drain start', `${wraps.length} wrap(s)`);
  const { scopes = [] } = await take(wraps, { live: false });
  const unopened = new Set((await filterUnseenPlaneWraps(wraps)).map(({ id }) => id));
  await removeParkedWraps(wraps.flatMap(({ id }) => (unopened.has(id) ? [] : id)));
  announceWireScopes(scopes);
  perfSample('wire.parked drain (wall)', performance.now() - startMs);
}

const addressesOf = ({ channelByPk, planeByPk }: StreamIndex): Pubkey[] =>
  [...channelByPk.keys(), ...planeByPk.keys()].toSorted() as Pubkey[];

/** Groups wraps by the owner of their stream, in the order in which owners first appear. */
function groupWraps<Owner>(
  wraps: readonly NostrEvent[],
  ownerByPk: ReadonlyMap<string, Owner>,
): Map<Owner, NostrEvent[]> {
  const groups = new Map<Owner, NostrEvent[]>();
  for (const wrap of wraps) {
    const owner = ownerByPk.get(wrap.pubkey);
    if (!owner) continue;
    const group = groups.get(owner);
    if (group) group.push(wrap);
    else groups.set(owner, [wrap]);
  }
  return groups;
}
