import 'fake-indexeddb/auto';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { QueryClient } from '@tanstack/react-query';
import { finalizeEvent } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { mintedKey } from '#src/core/names/kv-prefixes.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { APP_DATA, appDataLabel, currentAppDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { buildRekeyRumors } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { openStreamRumor, openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { rewrapPlainSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { buildTimeoutRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import {
  deriveBaseRekeyPseudonymKey,
  deriveChannelStreamKey,
  deriveRekeyPseudonymKey,
} from '#src/community/protocol/keys/stream-keys.ts';
import { epochKeyCommitment, overwriteEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { APP_DATA_KIND, EDITION, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelSendInput, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { authorityCitationFor } from '../control/authority-citation.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { openWraps } from '../control/planes/open-wraps.ts';
import { accessStreamOf } from '../rekey/read-access-deliveries.ts';
import { type KeyCommunity, openKeyCommunity } from '../rekey/key-community.fixture.ts';
import { sendKeyRumor, sendToRelays } from '../rekey/send-key-rumor.ts';
import { actAtOnce, type KeyDevice } from '../rekey/key-device.fixture.ts';

type Name = keyof KeyCommunity['members'];

let harbour: KeyCommunity;
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
  // Removes the random delays, so that devices act immediately, the owner's first.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  harbour = await openKeyCommunity();
});
afterEach(async () => {
  await harbour.close();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const MINUTE_MS = 60_000;
const pass = (ms: number): void => void vi.setSystemTime(Date.now() + ms);

/**
 * A member's device that writes like the app and restores deleted events afterwards. `isAsked`: an external signer asks
 * the user for each signature.
 */
async function openDevice(name: Name, { isAsked = false } = {}) {
  const device = await harbour.deviceOf(name);
  // Imported now, to get the same module instances as the device.
  const { CommunityRestorer } = await import('./start-restoring.ts');
  const { sendChannelMessage } = await import('../send/send-channel-message.ts');
  const { deleteChannelMessage } = await import('../send/delete-channel-message.ts');
  const { buildCommunityChannelList } = await import('../channels/build-channel-list.ts');
  const { entriesAwaitingReadBack, removeOutboxEntry } = await import('../outbox/channel-outbox.ts');
  const { readGuestbookPlane } = await import('../control/planes/read-planes.ts');
  const { ingestPlaneRumors } = await import('../store/store-rumors.ts');
  const { openChatBatch } = await import('../opening/open-chat-batch.ts');
  const { ingestChannelMessages } = await import('../store/ingest-channel-messages.ts');
  const restorer = new CommunityRestorer(harbour.community.idHex, 0);
  const { pubkey: me, sk } = harbour.members[name];
  const localSecret = isAsked ? undefined : sk;
  const { pool: patient } = device.access;
  const pool = {
    relay: (url: string): RelayClient => {
      const client = patient.relay(url);
      return {
        ...client,
        queryStrict: (filters, options) => client.queryStrict(filters, { ...options, turn: undefined }),
        req: (filters, options) => client.req(filters, { ...options, turn: undefined }),
      };
    },
  };
  // Requests don't wait for their turn.
  Object.assign(device.access, { pool });
  const sender = async () => {
    const { community } = device;
    const state = await device.state();
    const channel = buildCommunityChannelList(community, state).find(({ idHex }) => idHex === harbour.general)!;
    const method = isAsked ? 'extension' : 'nsec';
    const delivery = { pool, method, renewWrap: async () => undefined, findStreamKey: async () => undefined } as const;
    const user = { ...device.access.user, method } as const;
    const settings = DEFAULT_APP_CONFIG;
    return { user, community, channel, state, settings, queryClient: new QueryClient(), delivery, localSecret };
  };
  /** Waits until sent messages are due for the check on the relays, and marks them as found. */
  const delivered = async () => {
    await expect.poll(() => entriesAwaitingReadBack().length).toBeGreaterThan(0);
    for (const { rumorId } of entriesAwaitingReadBack()) removeOutboxEntry(rumorId);
  };
  return {
    device,
    say: async (input: string | ChannelSendInput): Promise<EventId> => {
      const { rumorId } = await sendChannelMessage(
        await sender(),
        typeof input === 'string' ? { content: input } : input,
      );
      await delivered();
      return rumorId;
    },
    takeBack: async (id: EventId) => {
      await deleteChannelMessage(await sender(), id, true);
      await delivered();
    },
    catchUp: async () => {
      const { channel, community } = await sender();
      const wraps = harbour.relays[1]!.events.filter(({ pubkey }) => pubkey === channel.current.group.pk);
      await ingestChannelMessages(community.idHex, await openChatBatch(wraps, channel));
    },
    join: async () => {
      await device.join();
      await readGuestbookPlane(device.access.pool, device.community);
    },
    write: async (rumor: StreamRumor, streamKey: StreamKey, plane: 'guestbook' | 'appData') => {
      const { idHex, relays } = device.community;
      const wrap = await wrapGuestbookRumor(rumor, streamKey, device.access.user.signer);
      await sendToRelays(pool, relays, wrap);
      await ingestPlaneRumors(idHex, [openStreamRumor(wrap, streamKey)], plane);
    },
    restore: () =>
      restorer.run({ pool, me, localSecret, community: device.community, signal: new AbortController().signal }),
  };
}

/**
 * Deletes the wraps of these streams from all relays, as every holder of a stream's key can, and leaves junk in their
 * place.
 */
function deleteAll(...streams: readonly StreamKey[]): void {
  for (const { pk, sk } of streams) {
    for (const relay of harbour.relays) {
      const wraps = relay.events.filter(({ kind, pubkey }) => kind === STREAM_WRAP_KIND && pubkey === pk);
      if (wraps.length === 0) continue;
      const created_at = Math.floor(Date.now() / 1000);
      const ids = wraps.map(({ id }) => ['e', id]);
      relay.add(finalizeEvent({ kind: 5, content: '', tags: ids, created_at }, sk!));
      const { tags } = wraps[0]!;
      relay.add(finalizeEvent({ kind: STREAM_WRAP_KIND, content: 'junk', tags, created_at }, sk!));
    }
  }
}

/** Makes the device's next keys sort before all others, so that they win. */
async function chooseFirstKeys({ access, community }: KeyDevice): Promise<void> {
  const { idHex, privateChannels, root, rootEpoch } = community;
  const channels = privateChannels.map(({ epoch, id, key }) => ({ scope: bytesToHex(id), epoch, key }));
  for (const { epoch, key, scope } of [{ scope: ROOT_SCOPE_HEX, epoch: rootEpoch, key: root }, ...channels]) {
    const name = mintedKey(idHex, scope, epoch + 1n, bytesToHex(epochKeyCommitment(epoch, key)));
    await access.secrets.set(name, encodeFolded(new Uint8Array(32).fill(1, 31)));
  }
}

/** Deletes only wraps that aren't in `stood`. */
function deleteNewer(stood: ReadonlySet<string>, { pk, sk }: StreamKey): void {
  for (const relay of harbour.relays) {
    const newer = relay.events.filter(({ id, pubkey }) => pubkey === pk && !stood.has(id));
    const tags = newer.map(({ id }) => ['e', id]);
    relay.add(finalizeEvent({ kind: 5, content: '', tags, created_at: Math.floor(Date.now() / 1000) }, sk!));
  }
}

const streamOf = ({ community: { root, rootEpoch } }: KeyDevice, channelId: ChannelId): StreamKey =>
  deriveChannelStreamKey(root, hexToBytes(channelId), rootEpoch);

/** A new device that has the others' keys but no history. */
async function openNewcomer({ community }: KeyDevice): Promise<KeyDevice> {
  const newcomer = await harbour.deviceOf('bob');
  newcomer.enter({ ...community, privateChannels: [] });
  return newcomer;
}

test('messages that a member deletes from relays are restored within an hour, retracted ones are not', async () => {
  const { community, general } = harbour;
  const [owner, alice] = [await openDevice('owner'), await openDevice('alice')];
  const bob = await openDevice('bob', { isAsked: true });
  await alice.join();
  await alice.say('Here to stay');
  await bob.say('Me too');
  await alice.takeBack(await alice.say('Better not'));
  await alice.say({ content: 'For your eyes only', expiration: Math.floor(Date.now() / 1000) + 1_200 });
  const rude = await alice.say('Rude');
  await owner.say({ kind: DELETION_KIND, content: '', target: rude });
  await alice.catchUp();
  pass(2 * MINUTE_MS);
  for (const writer of [owner, alice, bob]) await writer.restore();
  bob.device.beforeSigning = () => {
    throw new Error('Nobody is asked again');
  };

  const streams = [streamOf(alice.device, general), currentGuestbookStreamKey(community)];
  for (let minute = 0; minute < 70; minute++) {
    if (minute < 10) deleteAll(...streams);
    for (const { device, restore } of [owner, alice, bob]) {
      const before = device.actCount;
      await restore();
      expect(device.actCount - before).toBeLessThanOrEqual(20 * harbour.relays.length);
    }
    pass(MINUTE_MS);
  }
  const newcomer = await openNewcomer(owner.device);
  expect(await newcomer.read(general)).toEqual(['', 'Here to stay', 'Me too']);
}, 60_000);

test('the author’s other device does not restore a message deleted while relays had lost it', async () => {
  const [desk, phone] = [await openDevice('alice'), await openDevice('alice')];
  const regretted = await desk.say('Better not');
  await phone.catchUp();
  const stream = streamOf(desk.device, harbour.general);
  deleteAll(stream);
  await desk.takeBack(regretted);
  deleteAll(stream);
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    await phone.restore();
  }
  expect(await (await openNewcomer(desk.device)).read(harbour.general)).toEqual([]);
}, 60_000);

test('a device that was offline for long restores no old messages, as it may have missed deletions', async () => {
  const alice = await openDevice('alice');
  await alice.say('Said and done');
  pass(2 * MINUTE_MS);
  await alice.restore();
  pass(40 * 24 * 60 * MINUTE_MS);
  deleteAll(streamOf(alice.device, harbour.general));
  await alice.say('Back again');
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    if (minute === 1) deleteAll(streamOf(alice.device, harbour.general));
    await alice.restore();
  }
  expect(await (await openNewcomer(alice.device)).read(harbour.general)).toEqual(['Back again']);
}, 60_000);

test('deleted channels, roles and bans are restored for new members under each root', async () => {
  const { backRoom, deviceOf, general, members } = harbour;
  const owner = await openDevice('owner');
  const mod = await deviceOf('mod');
  await mod.join();
  await owner.device.ban(members.eve.pubkey);
  await owner.device.write(EDITION.channel, hexToBytes(general), JSON.stringify({ name: 'market', private: false }));
  await owner.restore();
  const first = currentControlStreamKey(mod.community);
  const before = owner.device.community;
  await owner.device.refound({ exclude: [members.eve.pubkey] });
  await owner.device.ban(members.alice.pubkey, members.eve.pubkey);
  await mod.follow();
  const second = currentControlStreamKey(mod.community);
  await owner.restore();
  deleteAll(first, second);
  expect((await (await openNewcomer(owner.device)).state()).channels.size).toBe(0);
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    await owner.restore();
  }
  const present = await (await openNewcomer(owner.device)).state();
  expect([...present.channels.keys()].toSorted()).toEqual([general, backRoom].toSorted());
  expect(present.channels.get(general)?.name).toBe('market');
  expect([...present.banned].toSorted()).toEqual([members.alice.pubkey, members.eve.pubkey].toSorted());
  expect(present.roster.roles.length).toBeGreaterThan(0);
  // A member who enters with the old keys sees the bans of that time.
  const former = await deviceOf('bob');
  former.enter({ ...before, privateChannels: [] });
  const then = await former.state();
  expect([then.channels.get(general)?.name, ...then.banned]).toEqual(['market', members.eve.pubkey]);
}, 60_000);

test('a returning member finds the new keys although their announcement was deleted', async () => {
  const { deviceOf, members } = harbour;
  const [owner, bob] = [await openDevice('owner'), await deviceOf('bob')];
  for (const device of [owner.device, bob]) await device.join();
  const before = owner.device.community;
  await owner.device.refound({ exclude: [members.eve.pubkey] });
  await owner.restore();
  const address = deriveBaseRekeyPseudonymKey(before.root, before.id, 1n);
  deleteAll(address);
  await bob.follow();
  expect(bob.community.rootEpoch).toBe(0n);
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    await owner.restore();
  }
  await bob.follow();
  expect(bob.community.root).toEqual(owner.device.community.root);
}, 60_000);

/** What a banned organiser can do with a modified client after relays have lost the ban. `ban`: the signed event. */
type Trick = (organiser: KeyDevice, member: KeyDevice, ban: NostrEvent) => Promise<void>;

async function foundCopy(organiser: KeyDevice, member: KeyDevice): Promise<void> {
  await chooseFirstKeys(organiser);
  await organiser.refound({});
  await member.follow();
  expect(member.community.root).toEqual(organiser.community.root);
}

test.each<[string, Trick]>([
  [
    'a banned organiser’s copy that contains the ban',
    async (organiser, member, ban) => {
      await foundCopy(organiser, member);
      const copied = await rewrapPlainSeal(ban, currentControlStreamKey(organiser.community), ban.created_at);
      await sendToRelays(organiser.access.pool, organiser.community.relays, copied);
    },
  ],
  [
    'a banned organiser’s copy whose next keys never arrive',
    async (organiser, member) => {
      await foundCopy(organiser, member);
      const { access, community, member: self } = organiser;
      const { id, relays, root, rootEpoch } = community;
      const next = { scopeHex: ROOT_SCOPE_HEX, newEpoch: rootEpoch + 1n, prevEpoch: rootEpoch };
      const step = { ...next, prevCommit: bytesToHex(epochKeyCommitment(rootEpoch, root)) };
      const copies = [{ locator: bytesToHex(root), wrapped: 'none' }];
      const authority = authorityCitationFor(community, await organiser.state(), self.pubkey);
      const [part] = buildRekeyRumors(self.pubkey, step, copies, Date.now(), authority, { startAfter: 1 });
      const address = deriveBaseRekeyPseudonymKey(root, id, next.newEpoch);
      await sendKeyRumor(access.pool, relays, access.user.signer, part!, address);
      await member.follow();
    },
  ],
])(
  'the owner’s device brings members back from %s',
  async (_, trick) => {
    const { backRoom, deviceOf, general, members, relays } = harbour;
    const [owner, mod, alice] = [await openDevice('owner'), await deviceOf('mod'), await deviceOf('alice')];
    for (const device of [owner.device, mod, alice]) await device.join();
    const before = owner.device.community;
    const control = currentControlStreamKey(before);
    const stood = new Set(relays.flatMap(({ events }) => events.map(({ id }) => id)));
    await owner.device.ban(members.mod.pubkey);
    const ban = relays[1]!.events.find(({ id, pubkey }) => pubkey === control.pk && !stood.has(id))!;
    await owner.device.refound({ exclude: [members.mod.pubkey] });
    // The old keys can still delete events at both addresses.
    deleteAll(deriveBaseRekeyPseudonymKey(before.root, before.id, 1n));
    deleteNewer(stood, control);
    // The copy's keys have the same epoch, so how far the copy was read says nothing about these.
    await owner.device.refound({});
    pass(10 * MINUTE_MS);
    await trick(mod, alice, openStreamWrap(ban, control).seal);

    for (let minute = 0; minute < 40; minute++) {
      pass(MINUTE_MS);
      await owner.restore();
    }
    pass(3 * 24 * 60 * MINUTE_MS);
    await alice.follow();
    expect(alice.community.root).toEqual(owner.device.community.root);
    expect((await alice.state()).banned).toEqual(new Set([members.mod.pubkey]));
    for (const channel of [general, backRoom]) {
      await alice.say(channel, 'Back again');
      expect([await owner.device.read(channel), await mod.read(channel)]).toEqual([['Back again'], []]);
    }
  },
  60_000,
);

test('a root that lost to a rival stays lost, also if the rival’s founder is banned later', async () => {
  const { deviceOf, members } = harbour;
  const [owner, mod, bob] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('bob')];
  for (const device of [owner, mod, bob]) await device.join();
  await chooseFirstKeys(mod);
  actAtOnce(owner, mod);
  await Promise.all([owner.refound({}), mod.refound({})]);
  for (const device of [owner, bob]) await device.follow();
  expect(owner.community.root).toEqual(mod.community.root);
  await owner.ban(members.mod.pubkey);
  pass(3 * 24 * 60 * MINUTE_MS);
  await bob.follow();
  expect(bob.community.root).toEqual(owner.community.root);
}, 60_000);

test.each([
  ['only delays members on relays that return few events at a time', 50, 0n],
  ['does not delay members on other relays', undefined, 1n],
])(
  'junk among the announcements of new keys %s',
  async (_, maxEvents, foundFirst) => {
    const { deviceOf, relays } = harbour;
    const [owner, bob] = [await deviceOf('owner'), await deviceOf('bob')];
    for (const device of [owner, bob]) await device.join();
    const { id, root } = bob.community;
    const [first, ...others] = relays;
    for (const relay of others) relay.script({ refuseEvents: 'blocked: full' });
    await owner.refound({});
    const { pk, sk } = deriveBaseRekeyPseudonymKey(root, id, 1n);
    await loadSignatureEngine();
    const nowSecs = Math.floor(Date.now() / 1000);
    const junk = Array.from({ length: 2_100 }, (_, index) =>
      signWithSecretKey({ kind: STREAM_WRAP_KIND, content: '', tags: [], created_at: nowSecs + 3_600 - index }, sk, pk),
    );
    first!.add(...junk);
    first!.script({ maxEvents });
    pass(60 * MINUTE_MS);
    await bob.follow();
    expect(bob.community.rootEpoch).toBe(foundFirst);
    await bob.follow();
    expect(bob.community.root).toEqual(owner.community.root);
  },
  60_000,
);

test('members receive the keys of private channels although their announcements were deleted', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const [owner, alice, bob] = [await openDevice('owner'), await deviceOf('alice'), await deviceOf('bob')];
  for (const device of [owner.device, alice, bob]) await device.join();
  const keepRecipients = [members.mod, members.otherMod, members.alice].map(({ pubkey }) => pubkey);
  await owner.device.rekeyChannel({ channelIdHex: backRoom, keepRecipients, removedTargets: [members.eve.pubkey] });
  const overwrite = { scope: backRoom, target: { kind: 'member', id: members.bob.pubkey }, deny: 0n } as const;
  const letIn = { ...overwrite, allow: PERMISSIONS.VIEW_CHANNEL };
  const { community } = owner.device;
  await owner.device.write(EDITION.overwrite, overwriteEntityId(community.id, letIn), serializeOverwrite(letIn));
  await owner.device.runDuties();
  await owner.device.runDuties();
  await owner.device.say(backRoom, 'Psst');
  const announced = deriveRekeyPseudonymKey(community.root, hexToBytes(backRoom), 1n);
  await owner.restore();
  deleteAll(announced, accessStreamOf(community, backRoom));
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    await owner.restore();
  }
  await alice.follow();
  await bob.collectKeys();
  expect(await alice.read(backRoom)).toEqual(['Psst']);
  expect(await bob.read(backRoom)).toEqual(['Psst']);
}, 60_000);

test('members whose guestbook entries were deleted are listed again and receive the next keys', async () => {
  const [owner, alice] = [await openDevice('owner'), await openDevice('alice')];
  await alice.join();
  await alice.restore();
  deleteAll(currentGuestbookStreamKey(alice.device.community));
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    await alice.restore();
  }
  await owner.device.refound({});
  await alice.device.follow();
  expect(alice.device.community.rootEpoch).toBe(1n);
}, 60_000);

test('a time-out does not return if the entry that ended it is deleted', async () => {
  const owner = await openDevice('owner');
  const { alice, owner: author } = harbour.members;
  const guestbook = currentGuestbookStreamKey(owner.device.community);
  for (const untilSecs of [Math.floor(Date.now() / 1000) + 86_400, 0]) {
    pass(MINUTE_MS);
    await owner.write(buildTimeoutRumor(author.pubkey, alice.pubkey, untilSecs, Date.now()), guestbook, 'guestbook');
  }
  deleteAll(guestbook);
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    await owner.restore();
  }
  const [relay] = harbour.relays;
  const standing = await openWraps(
    relay!.events.filter((event) => event.pubkey === guestbook.pk),
    [guestbook],
  );
  expect(standing.flatMap(({ tags }) => tags.filter(([name]) => name === 'until'))).toEqual([['until', '0']]);
}, 60_000);

test('deleted app data is restored, also under a former root', async () => {
  const owner = await openDevice('owner');
  const { pubkey } = harbour.members.owner;
  const label = appDataLabel(APP_DATA.definitions, harbour.community.idHex);
  const share = async (content: string) => {
    const streamKey = currentAppDataStreamKey(owner.device.community, APP_DATA.definitions);
    const tags = [['d', label]];
    const rumor = buildStreamRumor({ kind: APP_DATA_KIND, content, tags, pubkey, ms: Date.now() });
    await owner.write(rumor, streamKey, 'appData');
    return streamKey;
  };
  const before = await share('azimuth');
  pass(MINUTE_MS);
  await owner.device.refound({});
  pass(MINUTE_MS);
  const now = await share('zenith');
  deleteAll(before, now);
  for (let minute = 0; minute < 40; minute++) {
    pass(MINUTE_MS);
    await owner.restore();
  }
  const standing = await openWraps(harbour.relays[0]!.events, [before, now]);
  const words = standing.map(({ content, streamPk }) => `${content} ${streamPk}`);
  expect(new Set(words)).toEqual(new Set([`azimuth ${before.pk}`, `zenith ${now.pk}`]));
}, 60_000);
