import 'fake-indexeddb/auto';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getEventHash } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveDissolvedStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { RelayScript } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { openOwnerDevice, type OwnerDevice } from './owner-device.fixture.ts';
import { checkDissolved } from './check-dissolved.ts';
import { readDissolvedAt } from './dissolution.ts';
import { sendDissolveMarker } from './dissolve-community.ts';
import { foldControlFromStore } from './fold-control.ts';
import { SettleJournal } from '../duties/settle-journal.ts';
import { onRosterEditionPublished, publishControlEdition } from './publish-control-edition.ts';

const owner = newMember();
const signer = new SecretKeySigner(owner.sk);
const banned = newMember().pubkey;

let relays: OwnerDevice['relays'];
let pool: OwnerDevice['pool'];
let community: OwnerDevice['community'];

beforeEach(async () => {
  const device = await openOwnerDevice(owner.pubkey);
  ({ community, pool, relays } = device);
  return device.close;
});

const ban = () =>
  buildBanListEdition(community.id, [banned], { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() });
const publish = (options?: { readonly relays: readonly string[] }) =>
  publishControlEdition(pool, community, signer, ban(), options);

test('publishControlEdition needs only one relay, and the device applies the change immediately', async () => {
  const listener = vi.fn<() => void>();
  const release = onRosterEditionPublished(community.idHex, listener);
  relays[1].script({ silent: true });
  await publish();
  expect((await foldControlFromStore(community)).banned).toEqual(new Set([banned]));
  expect(listener).toHaveBeenCalledOnce();
  expect((await new SettleJournal(community.idHex, owner.pubkey).begin()).settle).toBe(true);
  release();
});

test.each<[string, RelayScript, string]>([
  [
    'all relays refuse the change, and lists each reason once',
    { refuseEvents: 'blocked: not here' },
    'No relay accepted the change: blocked: not here',
  ],
  ['the community has no relays', {}, 'the community has no relays configured'],
])('publishControlEdition rejects if %s', async (_, script, reason) => {
  for (const relay of relays) relay.script(script);
  await expect(publish(script.refuseEvents ? undefined : { relays: [] })).rejects.toThrow(reason);
  expect((await foldControlFromStore(community)).banned.size).toBe(0);
});

test('publishControlEdition reports the reasons of refusing relays, but not of a silent one', async () => {
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  const deadlines = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 20));
  onTestFinished(() => deadlines.mockRestore());
  relays[0].script({ refuseEvents: 'blocked: not here' });
  relays[1].script({ silent: true });
  await expect(publish()).rejects.toThrow(/^No relay accepted the change: blocked: not here$/);
});

test('publishControlEdition sends the change again to a relay that first requires a login', async () => {
  let refusals = 0;
  const refuseEvents = () => (refusals++ === 0 ? 'restricted: who are you?' : undefined);
  relays[0].script({ refuseEvents });
  relays[1].script({ down: true });
  await publish();
  expect(relays[0].events).toHaveLength(1);
});

test('a dissolved community rejects changes, even if junk and a login hide its marker', async () => {
  const { idHex, relays: urls } = community;
  const target = { communityId: idHex, owner: owner.pubkey, relays: urls };
  const marker = await sendDissolveMarker(idHex, owner.pubkey, signer);
  const streamKey = deriveDissolvedStreamKey(parseHex32(idHex));
  // The wrap may be dated a second later than the marker.
  const { ms } = openStreamRumor(marker, streamKey);
  const junk = Array.from({ length: 40 }, (_, index) => {
    const wrap = {
      kind: STREAM_WRAP_KIND,
      content: '',
      tags: [],
      created_at: marker.created_at + 1 + index,
      pubkey: streamKey.pk,
    };
    return { ...wrap, id: getEventHash(wrap), sig: '0'.repeat(128) };
  });
  relays[0].add(marker, ...junk);
  for (const relay of relays) relay.script({ login: 'streams' });
  const dissolvedMs = await checkDissolved(pool, target);
  expect([dissolvedMs, await readDissolvedAt(idHex)]).toEqual([ms, ms]);
  await expect(publish()).rejects.toThrow('has been dissolved');
});

test('checkDissolved sends only one request a minute for an active community', async () => {
  const target = { communityId: community.idHex, owner: owner.pubkey, relays: community.relays };
  expect([await checkDissolved(pool, target), await checkDissolved(pool, target)]).toEqual([undefined, undefined]);
  expect(relays[0].received.filter(([type]) => type === 'REQ')).toHaveLength(1);
});
