import 'fake-indexeddb/auto';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { nowMs, nowSeconds, resetClockOffset, setClockOffset, sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { onAnswersRefuted } from '#src/core/relay/relay-logins.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { RelayScript } from '../../../../../test/network/relay.ts';
import { newMember } from '../../channel.fixture.ts';
import { loadPlaneRumors } from '../../store/plane-rumors.ts';
import { openOwnerDevice, type OwnerDevice } from '../owner-device.fixture.ts';
import { controlWriteKey, wrapControlEdition } from '../wrap-control-edition.ts';
import { wrapGuestbookRumor } from '../wrap-guestbook-rumor.ts';
import { guestbookCursors, nextGuestbookCursor, planGuestbookPass } from './guestbook-cursor.ts';
import { readControlPlane, readGuestbookPlane } from './read-planes.ts';

const DAY_MS = 86_400_000;
const owner = newMember();
let device: OwnerDevice;
beforeEach(async () => {
  device = await openOwnerDevice(owner.pubkey);
  return device.close;
});

function writeEdition(): Promise<NostrEvent> {
  const details = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() };
  const edition = buildChannelEdition(randomKey32(), { name: 'news', private: false }, details);
  return wrapControlEdition(edition, controlWriteKey(device.community), new SecretKeySigner(owner.sk));
}

function writeJoin(): Promise<NostrEvent> {
  const { pubkey, sk } = newMember();
  const join = buildJoinRumor(pubkey, nowMs());
  return wrapGuestbookRumor(join, currentGuestbookStreamKey(device.community), new SecretKeySigner(sk));
}

const PLANES = {
  control: { read: readControlPlane, write: writeEdition },
  guestbook: { read: readGuestbookPlane, write: writeJoin },
};
/** The other relay has asked for the login before this one sends its second page. */
const LONG: RelayScript = {
  maxEvents: 2,
  holdRequests: (filters) => (filters.some(({ until }) => until) ? sleep(1_000) : undefined),
};

test.each<[string, keyof typeof PLANES, RelayScript]>([
  ['control entry', 'control', {}],
  ['member, even if another relay is still sending the others', 'guestbook', LONG],
])('a relay that first answers and then asks for logins is read again for its %s', async (_, plane, script) => {
  const { community, pool, relays } = device;
  const { read, write } = PLANES[plane];
  const storedCount = async () => (await loadPlaneRumors(community.idHex, plane)).length;
  const entries: NostrEvent[] = [];
  for (const days of [8, 9, 10, 11, 12]) {
    setClockOffset(-days * DAY_MS);
    entries.push(await write());
  }
  resetClockOffset();
  relays[0].add(...entries);
  relays[0].script({ login: 'streams', asksAfterMs: 600, answerMs: 200 });
  relays[1].add(...entries.slice(0, 4));
  relays[1].script(script);
  let isRefuted = false;
  onTestFinished(onAnswersRefuted(() => (isRefuted = true)));
  await read(pool, community);
  expect(await storedCount()).toBe(4);
  await expect.poll(() => isRefuted).toBe(true);
  await read(pool, community);
  expect(await storedCount()).toBe(5);
});

test.each(['control', 'guestbook'] as const)(
  'a %s entry is read that was written soon after a visit whose clock was first hours ahead',
  async (plane) => {
    const { community, pool, relays } = device;
    const { read, write } = PLANES[plane];
    onTestFinished(resetClockOffset);
    relays[0].add(await write());
    setClockOffset(DAY_MS / 4);
    for (const relay of relays) relay.script({ holdRequests: async () => resetClockOffset() });
    await read(pool, community);
    relays[0].add(await write());
    for (const relay of relays) relay.script();
    setClockOffset(DAY_MS / 4 + 600_000);
    await read(pool, community);
    expect(await loadPlaneRumors(community.idHex, plane)).toHaveLength(2);
  },
);

test('a read of a long guestbook that was interrupted while the clock was hours ahead starts over', async () => {
  onTestFinished(resetClockOffset);
  const answer = { relays: [], askedMs: 0, isStored: true };
  const interrupt = () => nextGuestbookCursor(undefined, planGuestbookPass(undefined, nowSeconds()), 5);
  for (const aheadMs of [0, DAY_MS / 4]) {
    setClockOffset(aheadMs);
    await guestbookCursors.advance(`ahead by ${aheadMs}`, answer, interrupt);
  }
  setClockOffset(0);
  expect(await guestbookCursors.load('ahead by 0')).toBeDefined();
  expect(await guestbookCursors.load(`ahead by ${DAY_MS / 4}`)).toBeUndefined();
});
