import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds, sleep } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import { CALENDAR_TIME_KIND, CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import {
  buildJoinRumor,
  buildNicknameRumor,
  buildSnapshotRumors,
} from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { REKEY_KIND } from '#src/community/protocol/kinds.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { nextKeyStreams } from '#src/community/sync/wire/gather-wire-planes.ts';

interface Said {
  readonly kind?: number;
  readonly tags?: string[][];
}

test('an excluded user is not a member, causes no unread marks and displaces no messages', async () => {
  const [owner, guest, puppet] = [newMember(), newMember(), newMember()];
  const relay = await openScreenRelay({ login: 'streams' });
  const { community: founded, generalChannelId } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const endSecs = nowSeconds() - 60;
  const root = { key: randomKey32(), controlRoot: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const community = withNewRoot(founded, root, endSecs);
  const signer = new SecretKeySigner(owner.sk);
  const fields = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: endSecs };
  const edition = buildChannelEdition(generalChannelId, { name: 'general', private: false }, fields);
  for (const keys of [founded, community]) {
    relay.add(await wrapControlEdition(edition, controlWriteKey(keys), signer));
  }
  const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey, guest.pubkey], 'ab'.repeat(32), endSecs * 1_000);
  relay.add(await wrapGuestbookRumor(list!, currentGuestbookStreamKey(community), signer));

  const channelId = bytesToHex(generalChannelId) as ChannelId;
  const say = async (content: string, from: typeof owner, epoch: bigint, atSecs: number, more: Said = {}) => {
    const key = epoch === 0n ? founded.root : root.key;
    const tags = [...channelBindingTags(channelId, epoch), ['p', guest.pubkey], ...(more.tags ?? [])];
    const { kind = CHAT_MESSAGE_KIND } = more;
    const rumor = buildStreamRumor({ kind, content, tags, pubkey: from.pubkey, ms: atSecs * 1_000 });
    const stream = deriveChannelStreamKey(key, generalChannelId, epoch);
    relay.add(await wrapGuestbookRumor(rumor, stream, new SecretKeySigner(from.sk)));
    return rumor.id;
  };
  const ahoy = await say('Ahoy', owner, 0n, endSecs - 60);
  await say('Ahoy to you', guest, 0n, endSecs - 50, {
    kind: COMMENT_KIND,
    tags: ['E', 'e'].map((name) => [name, ahoy]),
  });
  const party = [
    ['d', 'party'],
    ['title', 'Party'],
    ['start', '1800000000'],
  ];
  await say('Party', owner, 0n, endSecs - 40, { kind: CALENDAR_TIME_KIND, tags: party });
  await say('dated back', puppet, 0n, endSecs - 30);
  await say('Still here', owner, 1n, endSecs + 5);
  // More than is loaded at once, and newer than all messages that count.
  for (let count = 0; count < 205; count++) await say(`junk ${count}`, puppet, 0n, nowSeconds());

  let members: readonly string[] = [];
  let threads: readonly string[] = [];
  let queryClient: QueryClient | undefined;
  const open = async (keys: Community) => {
    startAs('guest');
    const { openDevice } = await import('./member-device.fixture.tsx');
    const { useMembers } = await import('#src/community/page/state/use-members.ts');
    const { useParticipatedThreads } = await import('./feed/use-participated-threads.ts');
    const { useGuestbook } = await import('#src/community/admin/guestbook/use-guestbook.ts');
    const { useCommunityChannels } = await import('#src/community/sync/control/use-community-channels.ts');
    const { useControlState } = await import('#src/community/sync/control/use-control-state.ts');
    function Members(): null {
      queryClient = useQueryClient();
      const channels = useCommunityChannels(keys);
      const { data: control } = useControlState(keys);
      members = useMembers(keys, control, channels, useGuestbook(keys), guest.pubkey);
      threads = useParticipatedThreads(keys, channels).threads.map(({ root: { id } }) => id);
      return null;
    }
    await loadPageParts();
    const device = openDevice({ member: guest, community: keys, children: <Members /> });
    const shown = () => device.screen.channel.transport.messages.map(({ content }) => content);
    return { device, shown };
  };
  // A user who was away only has the old keys at first.
  const before = await open(founded);
  await vi.waitFor(() => expect(before.shown()).toContain('junk 204'));
  const { communityStore } = await import('#src/community/sync/store/community-store.ts');
  const byMembers = {
    authors: [owner.pubkey, guest.pubkey],
    kinds: [CHAT_MESSAGE_KIND, COMMENT_KIND, CALENDAR_TIME_KIND],
  };
  await vi.waitFor(async () => expect(await communityStore(community.idHex).query([byMembers])).toHaveLength(3));
  before.device.close();
  // More events than a calendar loads.
  for (let count = 0; count <= 500; count++) {
    const tags = [...channelBindingTags(channelId, 0n), ['d', `${count}`], ['title', 'junk'], ['start', '1800000000']];
    const event = {
      kind: CALENDAR_TIME_KIND,
      content: '',
      tags,
      pubkey: puppet.pubkey,
      ms: (endSecs - 35) * 1_000 + count,
    };
    await communityStore(community.idHex).event(buildStreamRumor(event));
  }
  const { device, shown } = await open(community);
  await vi.waitFor(() => expect(shown()).toContain('Still here'));
  await vi.waitFor(() =>
    expect(device.screen.feed.messages.map(({ content }) => content)).toEqual(['Still here', 'Ahoy to you', 'Ahoy']),
  );
  await vi.waitFor(() =>
    expect(device.screen.mentions.mentions.map(({ content }) => content)).toEqual(['Still here', 'Ahoy']),
  );
  await vi.waitFor(() =>
    expect(device.screen.unread.byChannel.get(channelId)).toEqual({ latest: endSecs + 5, mention: true }),
  );
  await vi.waitFor(() => expect(threads).toEqual([ahoy]));
  // The latest messages and those that count are each read once for all lists.
  const reads = () => queryClient?.getQueryCache().findAll({ queryKey: ['tavrine-community-rumors'], type: 'active' });
  await vi.waitFor(() => expect(reads()).toHaveLength(2));
  await vi.waitFor(() => expect(new Set(members)).toEqual(new Set([owner.pubkey, guest.pubkey])));
  await vi.waitFor(() => {
    const { messages, ruledIds } = device.screen.channel.transport;
    const unfolded = messages.filter(({ id }) => !ruledIds?.has(id));
    expect(unfolded.map(({ pubkey }) => pubkey)).not.toContain(puppet.pubkey);
  });
  device.close();

  // Reading the history again would bring the event.
  const { clearChannelSnapshots } = await import('#src/community/sync/store/local/purge-snapshots.ts');
  await clearChannelSnapshots(channelId);
  relay.script({ down: true });
  const offline = await open(community);
  const eventsOf = ({ screen }: typeof device) => screen.channel.calendarSource.events.map(({ content }) => content);
  await vi.waitFor(() => expect(eventsOf(offline.device)).toEqual(['Party']));
  offline.device.close();
});

test('joins and nicknames under old keys are ignored while the device checks for new keys', async () => {
  const [owner, guest, puppet] = [newMember(), newMember(), newMember()];
  const relay = await openScreenRelay({ login: 'streams' });
  const { community, generalChannelId } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const fields = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() - 60 };
  const edition = buildChannelEdition(generalChannelId, { name: 'general', private: false }, fields);
  relay.add(await wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(owner.sk)));
  const announced = { kind: REKEY_KIND, content: '', tags: [['scope', ROOT_SCOPE_HEX]], ms: nowMs() };
  const [nextKeys] = nextKeyStreams(community);
  const announcement = buildStreamRumor({ ...announced, pubkey: owner.pubkey });
  relay.add(await wrapGuestbookRumor(announcement, nextKeys!, new SecretKeySigner(owner.sk)));
  for (const rumor of [
    buildJoinRumor(puppet.pubkey, nowMs() - 50_000),
    buildNicknameRumor(puppet.pubkey, puppet.pubkey, 'Owner', nowMs() - 40_000),
  ]) {
    relay.add(await wrapGuestbookRumor(rumor, currentGuestbookStreamKey(community), new SecretKeySigner(puppet.sk)));
  }

  startAs('returning');
  const { openDevice } = await import('./member-device.fixture.tsx');
  const { useGuestbook } = await import('#src/community/admin/guestbook/use-guestbook.ts');
  const { awaitsKeyCheck, noteKeyCheck } = await import('#src/community/sync/wire/check-keys.ts');
  const { steadyMs } = await import('#src/core/clock.ts');
  let known: readonly unknown[] = [];
  function Members(): null {
    const { coalesced, nicknames } = useGuestbook(community);
    known = [coalesced?.get(puppet.pubkey)?.state, nicknames?.get(puppet.pubkey)];
    return null;
  }
  await loadPageParts();
  const device = openDevice({ member: guest, community, children: <Members /> });
  await vi.waitFor(() => expect(awaitsKeyCheck(community.idHex)).toBe(true));
  await sleep(1_500);
  expect(known).toEqual([undefined, undefined]);
  // There are no new keys for this account.
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), steadyMs());
  await vi.waitFor(() => expect(known).toEqual(['join', 'Owner']));
  device.close();
});
