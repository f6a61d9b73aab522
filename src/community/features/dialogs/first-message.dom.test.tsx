import 'fake-indexeddb/auto';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { buildChannelEdition, buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import type { ConversationProps } from '#src/chat/conversation/types.ts';
import type { DialogDeviceShows } from './dialog-device.fixture.tsx';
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
  vi.stubGlobal('ENV', { MAIN_CHANNEL_ID: bytesToHex(fresh.generalChannelId) });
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

async function start(name: string, member: FixtureMember, shows?: DialogDeviceShows) {
  startAs(name);
  const { openDialogDevice } = await import('./dialog-device.fixture.tsx');
  await loadPageParts(true);
  const device = openDialogDevice(member, community, shows);
  devices.push(device);
  await vi.waitFor(() => expect(device.screen?.dialogs.isLoading).toBe(false), SOON);
  return device;
}

/** Runs `act` and waits for its event on the relay. Closing a device earlier would lose it. */
async function untilOnRelay(act: () => unknown): Promise<NostrEvent> {
  const earlier = relay.received.length;
  // By arrival: `relay.events` may list the entry that names a message before the message.
  const first = () => relay.received.slice(earlier).find(([type]) => type === 'EVENT')?.[1] as NostrEvent | undefined;
  await act();
  return vi.waitFor(() => {
    expect(first()).toBeDefined();
    return first()!;
  }, SOON);
}

const SOON = { timeout: 10_000, interval: 20 };
/** An entry that names a message contains the whole message. */
const NAMES_MESSAGE_CHARS = 4_000;
const hasEntryWithMessage = () => relay.events.some(({ content }) => content.length > NAMES_MESSAGE_CHARS);

test('a first message that was not linked to its dialog is linked after a reload, not sent again', async () => {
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

  const again = await start('ann', guest, 'nothing');
  await vi.waitFor(() => expect(again.screen.dialogs.dialogs[0]?.anchors).toHaveLength(1), SOON);
  const ben = await start('ben', owner);
  await vi.waitFor(() => expect(ben.screen.dialogs.dialogs[0]?.anchors).toHaveLength(1), SOON);
  await vi.waitFor(() => expect(ben.screen.texts).toEqual(['We need rope']), SOON);
});

test('a first message discarded while offline is never published', async () => {
  const ann = await start('ann', guest);
  await ann.screen.dialogs.create({ title: 'Ropes' }, []);
  await vi.waitFor(() => expect(ann.screen.first).toBeDefined(), SOON);
  relay.script({ refuseEvents: () => 'blocked: away' });
  await ann.screen.first!.begin('My secret', []);
  await vi.waitFor(() => expect(ann.screen.first?.sent).toBeDefined(), SOON);
  ann.screen.discard(ann.screen.first!.sent!.id);
  relay.script();
  await vi.waitFor(() => expect(ann.screen.first?.sent).toBeUndefined(), SOON);
  ann.close();

  const again = await start('ann', guest);
  expect(again.screen.first?.sent).toBeUndefined();
  await again.screen.first!.begin('We need rope', []);
  const ben = await start('ben', owner);
  await vi.waitFor(() => expect(ben.screen.dialogs.dialogs[0]?.anchors).toHaveLength(1), SOON);
  await vi.waitFor(() => expect(ben.screen.texts).toEqual(['We need rope']), SOON);
});

test('a dialog can continue after its first message has expired', async () => {
  const lifetime = buildMetadataEdition(
    hexToBytes(community.idHex),
    { name: 'Harbour', relays: community.relays, message_expiration: 86_400 },
    { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() },
  );
  relay.add(await wrapControlEdition(lifetime, controlWriteKey(community), new SecretKeySigner(owner.sk)));
  const ann = await start('ann', guest);
  await ann.screen.dialogs.create({ title: 'Ropes' }, []);
  await vi.waitFor(() => expect(ann.screen.first).toBeDefined(), SOON);
  await ann.screen.first!.begin('We need rope', []);
  await vi.waitFor(() => expect(hasEntryWithMessage()).toBe(true), SOON);
  ann.close();

  const left = relay.events.filter(({ tags }) => expirationOf(tags) === undefined);
  relay.clear();
  relay.add(...left);
  // The device may still be checking whether its message was stored, and would send it again.
  relay.script({ refuseEvents: ({ tags }) => (expirationOf(tags) === undefined ? undefined : 'invalid: expired') });
  expect(hasEntryWithMessage()).toBe(false);
  const ben = await start('ben', owner);
  await vi.waitFor(() => expect(ben.screen.dialogs.dialogs[0]?.anchors).toHaveLength(1), SOON);
  expect(ben.screen.texts).toEqual([]);
});

/** Opens a device with the newest dialog on its screen. */
async function openDialog(name: string, member: FixtureMember) {
  const shown: { props?: ConversationProps } = {};
  vi.doMock('#src/chat/conversation/conversation.tsx', () => ({
    Conversation: (props: ConversationProps) => {
      shown.props = props;
      return null;
    },
  }));
  const device = await start(name, member, 'dialog');
  const texts = () => shown.props?.transport.messages.map(({ content }) => content);
  const send = async (text: string) => {
    const wrap = await untilOnRelay(() => shown.props!.writing!.send(text, [], undefined));
    await vi.waitFor(() => expect(texts()).toContain(text), SOON);
    return wrap;
  };
  return { device, send, shown, texts };
}

test('two messages sent concurrently into a new dialog are both shown', async () => {
  const ann = await openDialog('ann', guest);
  await ann.device.screen.dialogs.create({ title: 'Ropes' }, []);
  await vi.waitFor(() => expect(ann.shown.props?.writing).toBeDefined(), SOON);
  const { send } = ann.shown.props!.writing!;
  await Promise.all([send('We need rope', [], undefined), send('Much of it', [], undefined)]);
  await vi.waitFor(() => expect(ann.texts()).toEqual(['We need rope', 'Much of it']), SOON);
  await vi.waitFor(() => expect(ann.device.screen.dialogs.dialogs[0]?.anchors).toHaveLength(1), SOON);
});

test.each([
  ['its author', guest],
  ['staff', owner],
])('a dialog can continue after %s has deleted its first message', async (_, deleter) => {
  const ann = await openDialog('phone of ann', guest);
  await ann.device.screen.dialogs.create({ title: 'Ropes' }, []);
  await vi.waitFor(() => expect(ann.shown.props?.writing).toBeDefined(), SOON);
  const first = await ann.send('We need rope');
  await vi.waitFor(() => expect(ann.device.screen.dialogs.dialogs[0]?.anchors).toHaveLength(1), SOON);
  ann.device.close();
  const ben = await openDialog('phone of ben', owner);
  await vi.waitFor(() => expect(ben.texts()).toEqual(['We need rope']), SOON);
  await ben.send('How much?');
  ben.device.close();

  const later = await openDialog('laptop', deleter);
  await vi.waitFor(() => expect(later.texts()).toEqual(['We need rope', 'How much?']), SOON);
  const { transport } = later.shown.props!;
  const deletion = await untilOnRelay(() => transport.deleteMessage!(transport.messages[0]!));
  await vi.waitFor(() => expect(later.texts()).toEqual(['How much?']), SOON);
  await later.send('Anybody?');
  await vi.waitFor(() => expect(hasEntryWithMessage()).toBe(false), SOON);
  later.device.close();
  const last = await openDialog('laptop of ben', owner);
  await vi.waitFor(() => expect(last.texts()).toEqual(['How much?', 'Anybody?']), SOON);
  last.device.close();

  // After some weeks relays forget deletions, and new devices don't read the main chat that far back.
  const early = [first.id, deletion.id];
  const left = relay.events.filter(
    ({ id, kind, tags }) => !early.includes(id) && kind !== DELETION_KIND && expirationOf(tags) === undefined,
  );
  expect(left.length).toBeLessThan(relay.events.length);
  relay.clear();
  relay.add(...left);
  const fresh = await openDialog('new phone of ben', owner);
  await vi.waitFor(() => expect(fresh.texts()).toEqual(['How much?', 'Anybody?']), SOON);
  expect(fresh.device.screen.texts).not.toContain('We need rope');
});

test('earlier lists of dialogs are not kept in memory', async () => {
  const ann = await start('ann', guest, 'nothing');
  for (let count = 1; count <= 6; count++) {
    await ann.screen.dialogs.create({ title: `Ropes ${count}` }, []);
    await vi.waitFor(() => expect(ann.screen.dialogs.dialogs).toHaveLength(count), SOON);
  }
  expect(ann.screen.keptLists()).toBeLessThan(5);
});
