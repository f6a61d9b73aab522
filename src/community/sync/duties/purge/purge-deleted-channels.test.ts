import 'fake-indexeddb/auto';
import { hexToBytes } from '@noble/hashes/utils.js';
import { nsecEncode } from 'nostr-tools/nip19';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { loadLogins } from '#src/accounts/login/logins.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { sleep } from '#src/core/clock.ts';
import { channelDeletedName } from '#src/core/names/kv-prefixes.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { buildChannelEditionRaw } from '#src/community/protocol/editions/kind-editions.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../../test/network/relay.ts';
import { newMember } from '../../channel.fixture.ts';
import { foldControlFromStore } from '../../control/fold-control.ts';
import { nextEditionFields } from '../../control/next-edition.ts';
import { publishControlEdition } from '../../control/publish-control-edition.ts';
import { outboxEntriesOf } from '../../outbox/channel-outbox.ts';
import { buriedAnnouncement, deletedAnnouncement } from '../../rekey/deleted-announcement.fixture.ts';
import { SenderFixture } from '../../send/channel-sender.fixture.ts';
import { relayOperations } from '../../send/retract-wraps.ts';
import { sendChannelMessage } from '../../send/send-channel-message.ts';
import { queryChannelPage } from '../../store/channel-queries.ts';
import { purgeDeletedChannels } from './purge-deleted-channels.ts';
import { drainScrubQueue } from './scrub-queue.ts';

const MONTH_MS = 31 * 86_400_000;

let relays: TestRelay[];
let fixture: SenderFixture;
beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
  fixture = new SenderFixture(relays.map(({ url }) => url));
  await fixture.open();
});
afterEach(async () => {
  await fixture.pool.close();
  for (const relay of relays) await relay.close();
});

async function writeChannel(change: object): Promise<void> {
  const { channel, community, owner, pool } = fixture;
  const state = await foldControlFromStore(community);
  const fields = nextEditionFields(state, community.id, owner.pubkey, channel.idHex);
  const content = JSON.stringify({ name: 'general', private: false, ...change });
  const edition = buildChannelEditionRaw(hexToBytes(channel.idHex), content, fields);
  await publishControlEdition(pool, community, new SecretKeySigner(owner.sk), edition);
}

/** Runs after every change of the community. */
async function purge({ pubkey, sk } = fixture.member): Promise<void> {
  const { community, pool } = fixture;
  const access = { pool, secrets: getLocalDb().kv, user: { ...fixture.sender().user, pubkey } };
  await purgeDeletedChannels(access, community, await foldControlFromStore(community), sk);
}

/** Another account on this device. */
async function addAccount() {
  const other = newMember();
  const logins = [other, fixture.member].map(({ pubkey, sk }) => ({
    id: pubkey,
    type: 'nsec',
    pubkey,
    data: { nsec: nsecEncode(sk) },
  }));
  vi.stubGlobal('localStorage', { getItem: () => JSON.stringify(logins) });
  onTestFinished(() => void vi.unstubAllGlobals());
  await loadLogins();
  return other;
}

const keptRows = async () =>
  (await queryChannelPage(fixture.community.idHex, fixture.channel.idHex, { limit: 9 })).length;
/** How many of the member's messages each relay stores. */
const wraps = () => {
  const streams = new Set<string>(fixture.channel.streams.map(({ group }) => group.pk));
  return relays.map((relay) => relay.events.filter((e) => e.kind === STREAM_WRAP_KIND && streams.has(e.pubkey)).length);
};

test('a deleted channel leaves the device once all relays agree, and each relay once it responds', async () => {
  const [first, second] = relays as [TestRelay, TestRelay];
  await writeChannel({});
  await sendChannelMessage(fixture.sender(), { content: 'Mine' });
  await expect.poll(wraps).toEqual([1, 1]);
  await purge();
  await writeChannel({ deleted: true });

  // The author of the deletion may have lost the permission, and the relay that doesn't answer may know of it.
  second.script({ closeRequests: 'error: busy' });
  await purge();
  expect([await keptRows(), wraps()]).toEqual([1, [1, 1]]);

  second.script();
  await fixture.reload();
  first.script({ refuseEvents: 'error: busy' });
  second.script({ refuseEvents: 'error: busy' });
  await purge();
  expect([await keptRows(), wraps()]).toEqual([0, [1, 1]]);
  for (const relay of relays) relay.script();
  await fixture.reload();
  await purge();
  expect(wraps()).toEqual([0, 0]);
});

test('if another account purges a deleted channel first, the author still deletes their messages from relays', async () => {
  const other = await addAccount();
  await writeChannel({});
  await sendChannelMessage(fixture.sender(), { content: 'Mine' });
  await writeChannel({ deleted: true });
  await purge(other);
  expect([await keptRows(), wraps()]).toEqual([0, [1, 1]]);
  await purge();
  expect(wraps()).toEqual([0, 0]);
});

test('each account tries to delete what older versions have queued without its author', async () => {
  const { channel, community, member, pool } = fixture;
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'Mine' });
  await expect.poll(wraps).toEqual([1, 1]);
  const { kv } = getLocalDb();
  const addresses = channel.streams.map(({ group }) => ({ pk: group.pk }));
  const { idHex, relays: urls } = community;
  await kv.set(`t2scrub:${rumorId}`, { communityIdHex: idHex, relays: urls, addresses, queuedAt: 1 });
  const other = newMember();
  await drainScrubQueue(kv, [other.pubkey, member.pubkey], relayOperations(pool), other.sk, 0);
  expect(wraps()).toEqual([1, 1]);
  await drainScrubQueue(kv, [member.pubkey, other.pubkey], relayOperations(pool), member.sk, 0);
  expect([wraps(), await kv.list({ prefix: 't2scrub' })]).toEqual([[0, 0], []]);
});

test.each([
  ['the announcement of new keys was deleted', (community: Community) => [deletedAnnouncement(community)]],
  ['the device is still checking for new keys', buriedAnnouncement],
])('a channel that a removed member may have deleted is kept if %s', async (_, hideNewKeys) => {
  await writeChannel({});
  await sendChannelMessage(fixture.sender(), { content: 'Mine' });
  await writeChannel({ deleted: true });
  for (const relay of relays) relay.add(...hideNewKeys(fixture.community));
  await Promise.race([purge(), sleep(1_500)]);
  expect(await keptRows()).toBe(1);
});

test('a deleted channel leaves the device although one relay has been down for a month', async () => {
  await writeChannel({});
  await sendChannelMessage(fixture.sender(), { content: 'Mine' });
  await writeChannel({ deleted: true });
  relays[1]!.script({ down: true });
  const { channel, community } = fixture;
  await writeFolded(channelDeletedName(community.idHex, channel.idHex), Date.now() - MONTH_MS);
  await purge();
  expect(await keptRows()).toBe(0);
});

test.each([
  ['its author', async () => fixture.member],
  ['another account', addAccount],
])('an unsent message to a deleted channel is removed from the outbox when %s purges it', async (_, accountOf) => {
  const account = await accountOf();
  await writeChannel({});
  for (const relay of relays) relay.script({ refuseEvents: 'error: busy' });
  await sendChannelMessage(fixture.sender(), { content: 'Mine' });
  const waiting = () => outboxEntriesOf(fixture.member.pubkey).map(({ state }) => state);
  await expect.poll(waiting).toEqual(['failed']);
  for (const relay of relays) relay.script();
  await writeChannel({ deleted: true });
  await purge(account);
  expect(waiting()).toEqual([]);
});

test('only the encrypted files of a deleted channel are deleted from media servers', async () => {
  const hashes = ['a', 'b'].map((digit) => digit.repeat(64));
  const [open, sealed] = hashes.map((hash) => `https://media.example/${hash}.png`);
  const requests = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response());
  await writeChannel({});
  const extraTags = [
    ['imeta', `url ${open}`, 'm image/png'],
    ['imeta', `url ${sealed}`, 'm image/png', `decryption-key ${'c'.repeat(64)}`],
  ];
  await sendChannelMessage(fixture.sender(), { content: `${open} ${sealed}`, extraTags });
  await writeChannel({ deleted: true });
  await purge();
  const deletions = () =>
    requests.mock.calls.flatMap(([url, init]) => (init?.method === 'DELETE' ? [String(url as URL)] : []));
  await expect.poll(deletions).toEqual([`https://media.example/${hashes[1]}`]);
  requests.mockRestore();
});
