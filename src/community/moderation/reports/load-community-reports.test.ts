import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { wrapReport } from './seal-report.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { ChannelFixture } from '#src/community/sync/channel.fixture.ts';
import { type KeyCommunity, openKeyCommunity } from '#src/community/sync/rekey/key-community.fixture.ts';
import { actAtOnce, type KeyDevice } from '#src/community/sync/rekey/key-device.fixture.ts';
import { storeRumors } from '#src/community/sync/store/store-rumors.ts';
import { loadCommunityReports } from './load-community-reports.ts';

let harbour: KeyCommunity;
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

/** Uses the keys that the reporter's device has at that moment. */
async function report(
  name: keyof KeyCommunity['members'],
  comment: string,
  { controlPk }: Community,
  eventId?: string,
): Promise<void> {
  const { pubkey, sk } = harbour.members[name];
  const reporter = { pubkey, signer: new SecretKeySigner(sk) };
  const about = { target: { pubkey: harbour.members.bob.pubkey, eventId }, reason: 'spam', comment } as const;
  harbour.relays[1]!.add(await wrapReport(about, controlPk!, reporter));
}

async function readBy({ access, community }: KeyDevice): Promise<string[]> {
  const reports = await loadCommunityReports(access.pool, community, AbortSignal.timeout(5_000));
  return reports.map(({ isForFormerKey, rumor }) => `${rumor.content}${isForFormerKey ? ' (former key)' : ''}`);
}

test('staff can read reports encrypted for former keys, even for keys that lost a conflict', async () => {
  const { deviceOf, members } = harbour;
  const [mod, otherMod, alice] = [await deviceOf('mod'), await deviceOf('otherMod'), await deviceOf('alice')];
  for (const device of [mod, otherMod, alice]) await device.join();
  await report('alice', 'before', alice.community);
  const exclude = [members.eve.pubkey];
  actAtOnce(mod, otherMod);
  await Promise.all([mod.refound({ exclude }), otherMod.refound({ exclude })]);
  const between = [mod, otherMod].map((device) => ({ device, before: device.community }));
  for (const { device } of between) await device.follow();
  const lost = between.find(({ before, device }) => device.community.controlPk !== before.controlPk)!;
  await report('alice', 'meanwhile', lost.before);
  await alice.follow();
  await report('alice', 'after', alice.community);

  const all = ['after', 'before (former key)', 'meanwhile (former key)'];
  expect((await readBy(lost.device)).toSorted()).toEqual(all);
  expect(await readBy(alice)).toEqual([]);
});

test('staff keep known reports if some relays fail, and loading rejects if no relay answers', async () => {
  const { deviceOf, relays } = harbour;
  const mod = await deviceOf('mod');
  await mod.join();
  await report('alice', 'spam', mod.community);
  const load = () => loadCommunityReports(mod.access.pool, mod.community, AbortSignal.timeout(5_000));
  const known = await load();
  expect(known).toHaveLength(1);

  // First the relay with the report fails, then the others.
  relays[1]!.script({ closeRequests: 'error: busy' });
  expect(await load()).toEqual(known);
  for (const relay of relays) relay.script({ closeRequests: 'error: busy' });
  await expect(load()).rejects.toThrow('answered');
});

test('a report quotes a message only if the reported member wrote it, and empty events hide none', async () => {
  const { deviceOf, members, relays } = harbour;
  const mod = await deviceOf('mod');
  await mod.join();
  const { community } = mod;
  const channel = new ChannelFixture();
  const [own, others] = [await channel.row('Mine', { from: members.bob }), await channel.row('Alice’s')];
  await storeRumors(community.idHex, [own, others]);
  await report('alice', 'true', community, own.rumorId);
  await report('eve', 'false', community, others.rumorId);
  const tags = [
    ['p', community.controlPk!],
    ['k', '1984'],
  ];
  const junk = (_: unknown, second: number) =>
    finalizeEvent({ kind: 1059, content: '', tags, created_at: nowSeconds() + second }, generateSecretKey());
  for (const event of Array.from({ length: 600 }, junk)) relays[1]!.add(event);

  const reports = await loadCommunityReports(mod.access.pool, community, AbortSignal.timeout(30_000));
  expect(Object.fromEntries(reports.map(({ messageText, rumor }) => [rumor.content, messageText]))).toEqual({
    true: 'Mine',
    false: undefined,
  });
});
