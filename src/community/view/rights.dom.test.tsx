import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ReadStateContext } from '#src/accounts/read-marks/read-state-context.ts';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { authorityTag, grantCitation } from '#src/community/protocol/authority.ts';
import { entityIdsOf } from '#src/community/protocol/editions/entity-ids-of.ts';
import { buildTimeoutRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { PERMISSIONS as P, DEFAULT_EVERYONE_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type {
  CommunityChannel,
  OpenedRumorRow,
  PermissionOverwrite,
  Role,
  WriterLog,
} from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { findDeleted } from '#src/community/sync/restore/find-deleted.ts';
import { idOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { DEFAULT_SPAM_POLICY } from '#src/community/sync/rows/spam/spam-policy.ts';
import { startCommunityStores } from '#src/community/sync/store/start-community-stores.ts';
import { storeRumors } from '#src/community/sync/store/store-rumors.ts';
import { channelCandidates } from '#src/community/sync/wire/channel-candidates.ts';
import { gatherWireChannels } from '#src/community/sync/wire/gather-wire-channels.ts';
import { hasUnreadInCommunity } from '#src/community/sync/wire/unread-in-community.ts';
import { readChannel } from '#src/community/settings/history/export/read-channel.ts';
import { communityMessageRules } from './community-message-rules.ts';
import { unreadFor } from './read-marks/unread-in-channel.ts';
import { useTavrineMentions } from './read-marks/use-tavrine-mentions.ts';
import { useTavrineUnread } from './read-marks/use-tavrine-unread.ts';
import { rulesOfChannel } from './rules-of-channel.ts';
import { useTavrineTransport } from './transport/use-tavrine-transport.ts';
import { useGuestbookRules } from './use-channel-rules.ts';
import { useStandingMessages } from './use-standing-messages.ts';

interface Case {
  readonly by: string;
  readonly tags?: string[][];
  readonly deletedBy?: string;
  readonly overwrites?: readonly Pick<PermissionOverwrite, 'target' | 'allow' | 'deny'>[];
  readonly isRestricted?: boolean;
  readonly counts: boolean;
}

const keys = new Map<string, Pubkey>();
/** Time-outs need a valid key. */
function keyOf(name: string): Pubkey {
  const key = keys.get(name) ?? newMember().pubkey;
  keys.set(name, key);
  return key;
}

const everyone = { kind: 'everyone' } as const;
const member = (name: string) => ({ kind: 'member', id: keyOf(name) }) as const;
const ownHelper = [{ target: member('helper'), allow: P.MANAGE_MESSAGES, deny: 0n }];
const onlyWriters = [
  { target: everyone, allow: 0n, deny: P.SEND_MESSAGES },
  { target: member('writer'), allow: P.SEND_MESSAGES, deny: 0n },
];

/** What is written in a channel of that name, which mentions the reader. */
const CASES: Readonly<Record<string, Case>> = {
  'by a member': { by: 'ann', counts: true },
  'by a banned member': { by: 'banned', counts: false },
  'by a member who may not write here': {
    by: 'ann',
    overwrites: [{ target: member('ann'), allow: 0n, deny: P.SEND_MESSAGES }],
    counts: false,
  },
  'by a member during a time-out': { by: 'silenced', counts: false },
  'by staff during a time-out': { by: 'silenced staff', counts: false },
  'by a member whose time-out is over': { by: 'patient', counts: true },
  'deleted by staff': { by: 'ann', deletedBy: 'owner', counts: false },
  'deleted by staff of this channel': { by: 'ann', deletedBy: 'helper', overwrites: ownHelper, counts: false },
  'deleted by somebody who has lost their role': { by: 'ann', deletedBy: 'former staff', counts: true },
  'deleted by staff of another channel': { by: 'ann', deletedBy: 'helper', counts: true },
  'by a writer where only some may write': {
    by: 'writer',
    tags: [['wepoch', '1']],
    overwrites: onlyWriters,
    isRestricted: true,
    counts: true,
  },
  'by another member where only some may write': {
    by: 'ann',
    overwrites: onlyWriters,
    isRestricted: true,
    counts: false,
  },
};
const NAMES = Object.keys(CASES);
const channelOf = (name: string) => idOf(name) as string as ChannelId;

test('a message counts the same on the page, in lists, badges, notifications, exports and restores', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here is triggered by subscriptions
  const [me, owner] = [newMember(), keyOf('owner')];
  const { community } = freshCommunity('Harbour', owner, []);
  const atMs = nowMs() - 60_000;
  const staff = { roleId: idOf('staff') as string, name: 'Staff', position: 5, permissions: P.CREATE_INVITE } as Role;
  const state = controlStateWith({
    ownerHex: owner,
    banned: new Set([keyOf('banned')]),
    heads: new Map([[entityIdsOf(community.id).grant(keyOf('helper')), { version: 1n, hash: new Uint8Array(32) }]]),
    channels: new Map(
      NAMES.map((name) => {
        const channelIdHex = channelOf(name);
        const metadata = { name, private: false };
        return [channelIdHex, { channelIdHex, name, isPrivate: false, deleted: false, metadata }];
      }),
    ),
    roster: {
      everyone: DEFAULT_EVERYONE_PERMISSIONS,
      roles: [staff],
      grants: ['silenced staff', 'helper'].map((name) => ({ member: keyOf(name), roleIds: [staff.roleId] })),
      overwrites: NAMES.flatMap((name) =>
        (CASES[name]?.overwrites ?? []).map((overwrite) => ({ scope: channelOf(name), ...overwrite })),
      ),
    },
    writers: new Map(
      NAMES.filter((name) => CASES[name]?.isRestricted).map((name): [ChannelId, WriterLog] => {
        const spell = { kind: 'writer', epoch: 1, pk: keyOf('writer key'), root: 0, by: owner } as const;
        const entries = [{ at: atMs - 9_000_000, spell, extra: {} }];
        return [channelOf(name), { channel: channelOf(name), entries, retired: [], extra: {} }];
      }),
    ),
  });
  const citation = authorityTag(grantCitation(state, community.id, keyOf('helper'))!);
  await writeFolded(foldStateKey(community.idHex), state);
  startCommunityStores();

  const streamPk = currentGuestbookStreamKey(community).pk;
  const timeouts = [
    ['silenced', atMs + 3_600_000],
    ['silenced staff', atMs + 3_600_000],
    ['patient', atMs + 30_000],
  ] as const;
  const entries = timeouts.map(([name, untilMs]) => {
    const rumor = buildTimeoutRumor(owner, keyOf(name), Math.floor(untilMs / 1_000), atMs - 10_000);
    const { created_at: createdAt, id: rumorId, pubkey: author, ...rest } = rumor;
    return {
      ...rest,
      author,
      createdAt,
      ms: atMs - 10_000,
      rumorId,
      streamPk,
      wrapId: rumorId,
    } as unknown as OpenedRumorRow;
  });
  await storeRumors(community.idHex, entries, 'guestbook');
  const rowIn = (name: string, id: string, by: string, fields: Parameters<typeof rowOf>[2]) => {
    const tags = [['channel', channelOf(name)], ['epoch', '0'], ...(fields?.tags ?? [])];
    const row = rowOf(id, by, { ms: atMs, ...fields, tags });
    return {
      ...row,
      author: keyOf(by),
      channelIdHex: channelOf(name),
      wrapId: row.rumorId,
      streamPk,
    } as unknown as OpenedRumorRow;
  };
  const messages = NAMES.map((name) => {
    const { by, tags = [] } = CASES[name]!;
    return rowIn(name, name, by, { tags: [['p', me.pubkey], ...tags] });
  });
  const deletions = NAMES.flatMap((name) => {
    const { deletedBy } = CASES[name]!;
    return deletedBy
      ? rowIn(name, `${name}: deletion`, deletedBy, { kind: DELETION_KIND, on: name, tags: [citation] })
      : [];
  });
  await storeRumors(community.idHex, [...messages, ...deletions]);

  signIn(me);
  markBootSettled();
  const seen: Record<string, (name: string) => boolean> = {};
  let guestbook: ReturnType<typeof useGuestbookRules> | undefined;
  let channels: readonly CommunityChannel[] = [];
  const onPage = new Map<string, boolean>();
  function Page({ channel }: { readonly channel: CommunityChannel }) {
    const { transport } = useTavrineTransport(community, channel, true, false, channel.idHex);
    const [shown] = transport.messages;
    onPage.set(channel.idHex, shown !== undefined && transport.ruledIds?.has(shown.id) !== true);
    return null;
  }
  function Lists() {
    channels = useCommunityChannels(community);
    guestbook = useGuestbookRules(community);
    const { mentions } = useTavrineMentions(community, channels);
    const { byChannel } = useTavrineUnread(community, channels);
    const found = useStandingMessages(community, channels).among({
      answers: [],
      rows: [...messages, ...deletions] as never,
    });
    seen['page'] = (name) => onPage.get(channelOf(name)) === true;
    seen['mentions'] = (name) => mentions.some(({ id }) => id === idOf(name));
    seen['badge'] = (name) => byChannel.get(channelOf(name))?.mention === true;
    seen['search'] = (name) => found.some(({ rumorId }) => rumorId === idOf(name));
    return channels.map((channel) => <Page key={channel.idHex} channel={channel} />);
  }
  const readState = { readState: {}, getLastRead: () => 0, markRead: () => {}, hydrate: () => {} };
  onTestFinished(
    showScreen(
      <ReadStateContext value={readState}>
        <Lists />
      </ReadStateContext>,
    ),
  );
  const counting = NAMES.filter((name) => CASES[name]?.counts);
  await vi.waitFor(() => {
    expect(channels).toHaveLength(NAMES.length);
    for (const [place, isSeen] of Object.entries(seen))
      expect([place, NAMES.filter(isSeen)]).toEqual([place, counting]);
  }, 8_000);

  const rules = communityMessageRules(community, state, me.pubkey);
  const exported = await Promise.all(
    channels.map(({ idHex }) => {
      const channelRules = rulesOfChannel(community, state, idHex, guestbook!, undefined);
      const place = { communityIdHex: community.idHex, channelIdHex: idHex, channelRules };
      return readChannel({ ...place, rules, sinceMs: 0, viewer: me.pubkey }, new AbortController().signal);
    }),
  );
  const whole = exported.flatMap((file) => file.messages.filter(({ folded }) => !folded));
  expect(NAMES.filter((name) => whole.some(({ rumorId }) => rumorId === idOf(name)))).toEqual(counting);

  const restored = await Promise.all(
    messages.map(async (message) => {
      const deleted = await findDeleted({ community, control: state, me: message.author }, [message]);
      return deleted.size === 0;
    }),
  );
  // Authors don't judge their own messages by anything else.
  const isKept = (name: string) => !CASES[name]?.deletedBy || CASES[name].counts;
  expect(NAMES.filter((_, index) => restored[index])).toEqual(NAMES.filter(isKept));

  const reader = { viewer: me.pubkey, muted: new Set<string>(), policy: DEFAULT_SPAM_POLICY };
  const settings = { joinedAtMs: () => 0, readUntil: () => 0, isMuted: () => false, isForum: () => false };
  const marks = { unreadIn: unreadFor({ ...reader, ...settings }) };
  const unread = await Promise.all(
    NAMES.map((name) => {
      const channel = channels.filter(({ idHex }) => idHex === channelOf(name));
      return hasUnreadInCommunity(community, channel, state, marks);
    }),
  );
  expect(NAMES.filter((_, index) => unread[index])).toEqual(counting);

  const withRelay = { ...community, relays: ['wss://relay.example' as RelayUrl] };
  const wire = await gatherWireChannels([withRelay], { self: me.pubkey, onBack: () => {} });
  const notifies = (name: string) => {
    const input = wire.find(({ channel }) => channel.idHex === channelOf(name))!;
    const row = { ...messages[NAMES.indexOf(name)]!, ...(CASES[name]?.tags && { streamPk: keyOf('writer key') }) };
    return channelCandidates([row], input, me.pubkey, nowMs()).length > 0;
  };
  // A notification comes before the message can be deleted.
  const lasting = NAMES.filter((name) => !CASES[name]?.deletedBy);
  expect(lasting.filter(notifies)).toEqual(lasting.filter((name) => counting.includes(name)));
});
