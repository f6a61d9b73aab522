// For tests: a device whose user writes in a community, privately, and in the account's lists and settings. Import it
// after `startAs`.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nsecEncode } from 'nostr-tools/nip19';
import { createNsecLogin } from '#src/accounts/login/login-record.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { FixtureMember } from '#src/community/sync/channel.fixture.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { KeyDevice } from '#src/community/sync/rekey/key-device.fixture.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { SenderFixture } from '#src/community/sync/send/channel-sender.fixture.ts';
import { deleteChannelMessage } from '#src/community/sync/send/delete-channel-message.ts';
import { wasMessageDeleted } from '#src/community/sync/send/owed-channel-messages.ts';
import { sendChannelMessage } from '#src/community/sync/send/send-channel-message.ts';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, EventId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { MISSED_RELAYS_PREFIX, OUTBOX_KEY_PREFIX, owedEventsPrefix } from '#src/core/names/kv-prefixes.ts';
import { registerDeletionCheck } from '#src/core/publish/deletion-checks.ts';
import { noteRelayOpened } from '#src/core/relay/relay-cooldown.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { foldConversation } from '#src/dm/conversation/fold-conversation.ts';
import { scanDm17Inbox } from '#src/dm/inbox/scan-inbox.ts';
import { closeConnections, Person } from '#src/dm/person.fixture.ts';
import { dmOutboxOf } from '#src/dm/send/dm-outbox.ts';
import { watchDmOutbox } from '#src/dm/send/send-dm.ts';
import { writeDeletion, writeEdit, writeMessage } from '#src/dm/send/write-in-conversation.ts';
import { queryDm17Conversation } from '#src/dm/store/conversation-rows.ts';
import { openLastingDevice } from './lasting-device.fixture.ts';

export type WritingDevice = Awaited<ReturnType<typeof openWritingDevice>>;

interface Setup {
  readonly member: FixtureMember;
  /** The person to whom the user writes privately. */
  readonly peer: FixtureMember;
  readonly relays: readonly RelayUrl[];
  /** With the keys of the user's invite. Without it, the user founds a community. */
  readonly invite?: Community | undefined;
}

export async function openWritingDevice({ invite, member, peer, relays }: Setup) {
  setActivePubkey(member.pubkey);
  const login = createNsecLogin(nsecEncode(member.sk));
  const account = await openLastingDevice(login, relays, ((url) => new WebSocket(url)) as OpenSocket);
  const founded = invite ?? account.communityOf(await account.found());
  const keys = new KeyDevice(member, founded);
  const sender = new SenderFixture(relays, member);
  const me = new Person(relays, member.sk);
  const writer = { delivery: me.delivery([new Person(relays, peer.sk)]), peers: [peer.pubkey], lifetimeSecs: 0 };
  /** By text. */
  const messageIds = new Map<string, EventId>();
  const privateRows = () => queryDm17Conversation(me.pubkey, [peer.pubkey], {});
  const privateRow = async (text: string) => (await privateRows()).find(({ content }) => content === text)!;
  /** Until then, the next change wouldn't find the message. */
  const privatelySent = async () => {
    while (dmOutboxOf(me.pubkey).length > 0) await sleep(1_000);
  };
  const followKeys = async () => {
    await keys.follow();
    await sender.enter(keys.community, await keys.state());
  };
  await followKeys();
  let stops: readonly Release[] = [];

  return {
    founded,
    follow: account.follow,
    arrangeRail: account.arrangeRail,
    channel: {
      write: async (content: string) => {
        const { rumorId } = await sendChannelMessage(sender.sender(), { content, bypassRateLimit: true });
        messageIds.set(content, rumorId);
      },
      edit: async (text: string, content: string) => {
        const target = messageIds.get(text)!;
        await sendChannelMessage(sender.sender(), { content, kind: CHANNEL_EDIT_KIND, target });
        messageIds.set(content, target);
      },
      remove: (text: string) => deleteChannelMessage(sender.sender(), messageIds.get(text)!),
    },
    dm: {
      write: async (text: string) => {
        writeMessage(writer, text);
        await privatelySent();
      },
      edit: async (text: string, next: string) => {
        writeEdit(writer, await privateRow(text), next);
        await privatelySent();
      },
      remove: async (text: string) => {
        const { kind, rumorId } = await privateRow(text);
        await writeDeletion(writer, rumorId, kind);
        await privatelySent();
      },
    },

    followKeys,
    changeRoot: () => keys.refound({ keep: [peer.pubkey] }),
    /** Changes the key of the channel that only the founder can read. */
    changeChannelKey: () => {
      const channelIdHex = bytesToHex(keys.community.privateChannels[0]!.id) as ChannelId;
      return keys.rekeyChannel({ channelIdHex, keepRecipients: [], removedTargets: [] });
    },
    heldKeys: () => [keys.community.root, ...keys.community.privateChannels.map(({ key }) => key)].map(bytesToHex),

    /** Starts what sends relays later what they have missed. */
    startSending: () => {
      stops = [
        account.startSending(),
        sender.recover(),
        registerDeletionCheck('channel', wasMessageDeleted),
        watchDmOutbox(writer.delivery),
      ];
    },
    /** Asks a relay again that was unreachable, without the usual pause. */
    endCooldown: noteRelayOpened,
    /** Whether the device knows of a relay that still lacks something. */
    isOwing: async () => {
      const prefixes = [owedEventsPrefix(me.pubkey), OUTBOX_KEY_PREFIX, MISSED_RELAYS_PREFIX];
      const found = await Promise.all(prefixes.map((prefix) => getLocalDb().kv.list({ prefix }, { limit: 1 })));
      return found.flat().length > 0;
    },

    /** What the user sees. `events`: those of the relays. */
    read: async (events: readonly NostrEvent[]) => {
      const rows = await openChatBatch(events, sender.channel, { remember: false });
      await scanDm17Inbox(me.context(), { full: true });
      const textsOf = ({ messages }: { readonly messages: readonly { readonly content: string }[] }) =>
        messages.map(({ content }) => content).toSorted();
      return {
        channel: textsOf(assembleChatRows(rows, nowSeconds())),
        dm: textsOf(foldConversation(await privateRows(), nowSeconds())),
        follows: (await account.read()).follows,
        rail: await account.readRail(),
      };
    },
    close: async () => {
      for (const stop of stops) stop();
      await Promise.all([account.close(), keys.close(), sender.pool.close(), closeConnections()]);
    },
  };
}
