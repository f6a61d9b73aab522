import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';

const owner = newMember();
const guest = newMember();
let relay: TestRelay;
let community: ReturnType<typeof freshCommunity>['community'];
const devices: { readonly close: () => void }[] = [];

beforeEach(async () => {
  relay = await openScreenRelay({ login: 'streams' });
  const fresh = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  community = fresh.community;
  const edition = buildChannelEdition(
    fresh.generalChannelId,
    { name: 'general', private: false },
    { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() },
  );
  relay.add(await wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(owner.sk)));
  const join = buildJoinRumor(guest.pubkey, nowMs() - 60_000);
  relay.add(await wrapGuestbookRumor(join, currentGuestbookStreamKey(community), new SecretKeySigner(guest.sk)));
});
afterEach(() => devices.splice(0).forEach((device) => device.close()));

async function start(name: string, member: FixtureMember) {
  startAs(name);
  const { openDialogDevice } = await import('./dialog-device.fixture.tsx');
  await loadPageParts();
  const device = openDialogDevice(member, community);
  devices.push(device);
  await vi.waitFor(() => expect(device.screen?.dialogs.isLoading).toBe(false), SOON);
  return device;
}

const SOON = { timeout: 10_000, interval: 20 };
/** An entry that names a message holds it whole. */
const NAMES_MESSAGE_CHARS = 4_000;

test('a first message that could not be linked is linked after a reload, and not sent again', async () => {
  const ann = await start('ann', guest);
  await ann.screen.dialogs.create({ title: 'Ropes' }, []);
  await vi.waitFor(() => expect(ann.screen.first).toBeDefined(), SOON);
  relay.script({
    refuseEvents: ({ content }) => (content.length > NAMES_MESSAGE_CHARS ? 'blocked: full' : undefined),
  });
  await ann.screen.first!.begin('We need rope', []);
  await vi.waitFor(() => expect(ann.screen.first?.error).toBeDefined(), SOON);
  ann.close();
  relay.script();

  const again = await start('ann', guest);
  await vi.waitFor(() => expect(again.screen.dialogs.dialogs[0]?.anchor).toBeDefined(), SOON);
  const ben = await start('ben', owner);
  await vi.waitFor(() => expect(ben.screen.dialogs.dialogs[0]?.anchor).toBeDefined(), SOON);
  await vi.waitFor(() => expect(ben.screen.texts).toEqual(['We need rope']), SOON);
});
