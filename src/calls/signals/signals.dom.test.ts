import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { DEFAULT_EVERYONE_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { ChannelFixture, type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { computeDeferredFold } from '#src/community/sync/control/deferred-folds.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import type { VoiceDirective } from './directives.ts';
import type { VoicePlace } from './publish-voice-signal.ts';
import { voiceRosterOf, watchVoiceRoster } from './roster-watch.ts';
import { VoiceAnnouncer } from './voice-announcer.ts';
import { onVoiceDirective, onVoiceReaction } from './voice-events.ts';
import { giveVoiceOrder, keepSilenced } from './voice-orders.ts';

const [owner, ana, ben] = [newMember(), newMember(), newMember()];
const elsewhere = 'e'.repeat(64) as ChannelId;

let relays: readonly TestRelay[];
let pool: RoutedRelayPool;
let community: Community;
let channel: CommunityChannel;
let releases: (() => void)[];

/** Sets the community's state, with these members banned. */
const govern = (...banned: readonly Pubkey[]) =>
  computeDeferredFold(foldStateKey(community.idHex), async () =>
    controlStateWith({
      ownerHex: owner.pubkey,
      roster: { everyone: DEFAULT_EVERYONE_PERMISSIONS, roles: [], grants: [] },
      banned: new Set(banned),
    }),
  );

const placeOf = ({ pubkey, sk }: FixtureMember): VoicePlace => ({
  pool,
  user: { method: 'nsec', pubkey, signer: new SecretKeySigner(sk) },
  community,
  channel,
});

function enter(member: FixtureMember, identity: string) {
  const announcer = new VoiceAnnouncer();
  const leave = announcer.start({ place: placeOf(member), identity, broker: 'https://voice.example' });
  releases.push(leave);
  return { announcer, leave };
}

const framesOf = ({ received }: TestRelay, name: string) =>
  received.filter(([type]) => type === name).map((frame) => JSON.stringify(frame));
const present = () => voiceRosterOf(channel).present;
const identities = () => present().map(({ identity }) => identity);

beforeAll(async () => {
  relays = await Promise.all([startTestRelay(), startTestRelay()]);
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
});
afterAll(async () => {
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

beforeEach(async () => {
  const fixture = new ChannelFixture();
  channel = { ...fixture.channel(), isPrivate: false, current: fixture.stream() } as unknown as CommunityChannel;
  community = {
    id: new Uint8Array(32),
    idHex: fixture.communityIdHex,
    relays: relays.map(({ url }) => url),
  } as unknown as Community;
  govern();
  const stream = channel.current.group.pk;
  releases = [watchVoiceRoster(pool, community, channel, () => {})];
  const isWatched = (relay: TestRelay) => framesOf(relay, 'REQ').some((frame) => frame.includes(stream));
  await vi.waitUntil(() => relays.every(isWatched));
});
afterEach(async () => {
  vi.useRealTimers();
  for (const release of releases) release();
  for (const relay of relays) relay.script();
  await runExitResets();
});

test('the roster shows members who join, raise a hand or leave, and removes banned members', async () => {
  const { announcer, leave } = enter(ana, 'one');
  enter(ben, 'two');
  await vi.waitFor(() => expect(identities().toSorted()).toEqual(['one', 'two']));
  announcer.update({ hand: true });
  await vi.waitFor(() =>
    expect(
      present()
        .filter(({ hand }) => hand)
        .map(({ identity }) => identity),
    ).toEqual(['one']),
  );

  const reactions: string[] = [];
  releases.push(onVoiceReaction(channel.current.group.pk, ({ emoji }) => reactions.push(emoji)));
  announcer.sendReaction('👋');
  await vi.waitFor(() => expect(reactions).toEqual(['👋']));

  // Leaves and joins by another connection at the same moment.
  leave();
  const again = enter(ana, 'three');
  await vi.waitFor(() => expect(identities().toSorted()).toEqual(['three', 'two']));
  again.leave();
  await vi.waitFor(() => expect(identities()).toEqual(['two']));

  // A member's "left" signal counts for all their devices.
  const phone = enter(ben, 'phone');
  await vi.waitFor(() => expect(identities()).toEqual(['phone']));
  phone.leave();
  await vi.waitFor(() => expect(identities()).toEqual(['two']));
  govern(ben.pubkey);
  await vi.waitFor(() => expect(identities()).toEqual([]));
});

test('a member’s "left" signal is sent again if other members have missed it', async () => {
  const { leave } = enter(ana, 'one');
  await vi.waitFor(() => expect(identities()).toEqual(['one']));
  for (const relay of relays) relay.script({ forget: true });
  const counts = relays.map((relay) => framesOf(relay, 'EVENT').length);
  leave();
  await vi.waitUntil(() => relays.every((relay, at) => framesOf(relay, 'EVENT').length > counts[at]!));
  for (const relay of relays) relay.script();
  await vi.waitFor(() => expect(identities()).toEqual([]));
});

test('a connection belongs to the member who was the first to claim it', async () => {
  const claimed = () => voiceRosterOf(channel).claims.get('one');
  enter(ana, 'one');
  await vi.waitFor(() => expect(claimed()).toEqual([ana.pubkey]));
  // A device that has just joined can't tell which of the two claims came first.
  const thief = enter(newMember(), 'one');
  await vi.waitFor(() => expect(claimed()).toHaveLength(2));
  thief.leave();
  await vi.waitFor(() => expect(claimed()).toEqual([ana.pubkey]));

  vi.setSystemTime(Date.now() + 40_000);
  enter(ben, 'one');
  await vi.waitFor(() => expect(present()).toHaveLength(2));
  expect(claimed()).toEqual([ana.pubkey]);

  // Both claims arrive together.
  enter(owner, 'two');
  await vi.waitFor(() => expect(framesOf(relays[0]!, 'EVENT').length).toBeGreaterThan(4));
  enter(newMember(), 'two');
  await vi.waitFor(() => expect(present()).toHaveLength(4));
  expect(voiceRosterOf(channel).claims.get('two')).toEqual([owner.pubkey]);
});

test('a flood of signals updates the roster only a few times a second, and keeps the members', async () => {
  enter(ana, 'one');
  await vi.waitFor(() => expect(identities()).toEqual(['one']));
  const onChange = vi.fn<() => void>();
  releases.push(watchVoiceRoster(pool, community, channel, onChange));
  const startMs = performance.now();
  const crowd = Array.from({ length: 100 }, (_, at) => enter(newMember(), `invented ${at}`));
  await vi.waitFor(() => expect(present()).toHaveLength(101), 10_000);
  expect(onChange.mock.calls.length).toBeLessThan(2 + (performance.now() - startMs) / 200);
  expect(identities()[0]).toBe('one');
  for (const { leave } of crowd) leave();
});

test('whenAnnounced resolves once a relay accepts the announcement, or after ten seconds', async () => {
  const announce = (identity: string) => {
    const { announcer } = enter(ana, identity);
    let ready = false;
    void announcer.whenAnnounced(identity).then(() => (ready = true));
    return () => ready;
  };
  for (const relay of relays) relay.script({ refuseEvents: 'blocked: no' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const refused = announce('one');
  await vi.advanceTimersByTimeAsync(2_000);
  expect(refused()).toBe(false);
  await vi.advanceTimersByTimeAsync(8_000);
  expect(refused()).toBe(true);
  // Before the first signal arrives: opening it would wait for a faked timer, in all later tests too.
  vi.useRealTimers();
  for (const relay of relays) relay.script();
  const accepted = announce('two');
  await vi.waitFor(() => expect(accepted()).toBe(true));
});

test('the roster object stays the same when members only repeat their presence', async () => {
  const { announcer } = enter(ana, 'one');
  await vi.waitFor(() => expect(identities()).toEqual(['one']));
  const before = voiceRosterOf(channel);
  // Late signals of other channels don't count.
  const isHere = (frame: string) => frame.includes(channel.current.group.pk);
  const countOf = (relay: TestRelay) => framesOf(relay, 'EVENT').filter(isHere).length;
  const counts = relays.map(countOf);
  await announcer.announceRecording(false);
  await vi.waitUntil(() => relays.every((relay, at) => countOf(relay) > counts[at]!));
  expect(voiceRosterOf(channel)).toBe(before);
});

test('announceRecording returns true only if a relay accepts the event', async () => {
  const { announcer } = enter(ana, 'one');
  relays[0]!.script({ refuseEvents: 'blocked: no' });
  expect(await announcer.announceRecording(true)).toBe(true);
  relays[1]!.script({ refuseEvents: 'blocked: no' });
  expect(await announcer.announceRecording(true)).toBe(false);
  await expect(announcer.announceAdditionalIdentities(['screen'])).rejects.toThrow('Could not announce');
});

test('a member muted by a moderator stays muted after rejoining, until a moderator unmutes them', async () => {
  const { leave } = enter(ana, 'one');
  await vi.waitFor(() => expect(identities()).toEqual(['one']));
  releases.push(keepSilenced(placeOf(owner)));
  expect(await giveVoiceOrder(placeOf(ben), ana.pubkey, 'mute')).toBe(false);
  expect(await giveVoiceOrder(placeOf(owner), ana.pubkey, 'mute')).toBe(true);
  const isMuted = () => present().map(({ serverMuted }) => serverMuted);
  await vi.waitFor(() => expect(isMuted()).toEqual([true]));

  leave();
  await vi.waitFor(() => expect(identities()).toEqual([]));
  const again = enter(ana, 'again');
  await vi.waitFor(() => expect(isMuted()).toEqual([true]));
  await giveVoiceOrder(placeOf(owner), ana.pubkey, 'unmute');
  await vi.waitFor(() => expect(isMuted()).toEqual([false]));
  again.leave();
  await vi.waitFor(() => expect(identities()).toEqual([]));
  enter(ana, 'once more');
  await vi.waitFor(() => expect(isMuted()).toEqual([false]));
});

test('an order applies even if it is received before the signal by which its target has joined', async () => {
  expect(await giveVoiceOrder(placeOf(owner), ana.pubkey, 'mute')).toBe(true);
  enter(ana, 'one');
  await vi.waitFor(() => expect(present()).toMatchObject([{ identity: 'one', serverMuted: true }]));
});

test('each moderation order is handled once, although every relay delivers it', async () => {
  enter(ana, 'one');
  await vi.waitFor(() => expect(identities()).toEqual(['one']));
  const orders: VoiceDirective[] = [];
  releases.push(onVoiceDirective(channel.current.group.pk, (order) => orders.push(order)));
  await giveVoiceOrder(placeOf(owner), ana.pubkey, 'move', elsewhere);
  await giveVoiceOrder(placeOf(owner), ana.pubkey, 'disconnect');
  await vi.waitFor(() => expect(orders.map(({ to, verb }) => [verb, to])).toContainEqual(['disconnect', undefined]));
  expect(orders.map(({ verb }) => verb)).toEqual(['move', 'disconnect']);
});
