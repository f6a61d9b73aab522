// For tests: a member who writes in a community's channel, over real sockets and with the device's own store.
import { QueryClient } from '@tanstack/react-query';
import { bytesToHex } from '@noble/hashes/utils.js';
import { WebSocket } from 'ws';
import { DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import type { ChannelId, EventId, RelayUrl } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearFoldCache, writeFolded } from '#src/core/store/fold-cache.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community, CommunityChannel, ControlState, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { type FixtureMember, newMember } from '../channel.fixture.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { joinMaterialFromCommunity } from '../list/join-material.ts';
import { outboxReady, pendingSendStates } from '../outbox/channel-outbox.ts';
import { channelQueryKey } from './channel-rows.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import type { ChannelSender } from './channel-sender.ts';
import { watchPendingSends } from './watch-pending-sends.ts';
import { findStreamKey, renewWrap } from './renew-wrap.ts';

const signNow = async () => {};

export class SenderFixture {
  readonly member: FixtureMember;
  readonly owner = newMember();
  community: Community;
  channel: CommunityChannel;
  state: ControlState;
  readonly #relays: readonly RelayUrl[];
  /** With any other method, the account's key isn't on this device. */
  method: LoginMethod = 'nsec';
  /** Runs before each signature, until the next reload. */
  beforeSigning: () => Promise<unknown> = signNow;
  pool: RoutedRelayPool;
  queryClient = new QueryClient();

  constructor(relays: readonly RelayUrl[], member = newMember()) {
    this.member = member;
    this.#relays = relays;
    const { community, generalChannelId } = freshCommunity('Harbour', this.owner.pubkey, relays);
    const channelIdHex = bytesToHex(generalChannelId) as ChannelId;
    const metadata = { name: 'general', private: false };
    const folded = { channelIdHex, name: 'general', isPrivate: false, deleted: false, metadata };
    this.community = community;
    this.state = controlStateWith({ ownerHex: this.owner.pubkey, channels: new Map([[channelIdHex, folded]]) });
    this.channel = buildCommunityChannelList(community, this.state)[0]!;
    this.pool = this.#openPool();
  }

  /** Saves the community on the device and opens the channel. */
  async open(): Promise<void> {
    const current = joinMaterialFromCommunity(this.community, { relays: this.#relays });
    const entry = { community_id: this.community.idHex, current, added_at: 1 };
    const list = { entries: [entry], tombstones: [] };
    await writeFolded(foldStateKey(this.community.idHex), this.state);
    this.queryClient.setQueryData(communityListKey(this.member.pubkey), { list });
    this.queryClient.setQueryData(channelQueryKey(this.channel.idHex), []);
    await outboxReady();
  }

  /** Opens the channel "general" of another community, or of the same one with other keys. */
  async enter(community: Community, state: ControlState): Promise<void> {
    this.community = community;
    this.state = state;
    this.channel = buildCommunityChannelList(community, state).find(({ name }) => name === 'general')!;
    await this.open();
  }

  /** Replaces the root, as of `retiredSecs`. The device uses it from the next reload on. */
  foundAnew(retiredSecs: number): void {
    const root = { epoch: this.community.rootEpoch + 1n, key: randomKey32(), refounder: this.owner.pubkey };
    this.community = withNewRoot(this.community, root, retiredSecs);
    this.channel = buildCommunityChannelList(this.community, this.state)[0]!;
  }

  /** Clears memory and keeps storage, like a reload. */
  async reload(): Promise<void> {
    await this.pool.close();
    await runExitResets();
    resetKvPrefixMaps();
    clearFoldCache();
    this.beforeSigning = signNow;
    this.queryClient = new QueryClient();
    this.pool = this.#openPool();
    await this.open();
  }

  recover = () => watchPendingSends(this.sender().delivery, this.member.pubkey);

  sender(changes: Partial<ChannelSender> = {}): ChannelSender {
    const { channel, community, member, method, pool, queryClient, state } = this;
    const localSecret = method === 'nsec' ? member.sk : undefined;
    const signEvent = async (template: EventTemplate) => {
      await this.beforeSigning();
      return signWithSecretKey(template, member.sk, member.pubkey);
    };
    const signer = { signEvent, getPublicKey: async () => member.pubkey };
    return {
      user: { method, pubkey: member.pubkey, signer },
      community,
      channel,
      state,
      settings: DEFAULT_APP_CONFIG,
      queryClient,
      delivery: {
        pool,
        method,
        renewWrap: (entry) => renewWrap(queryClient, localSecret, signer, entry),
        findStreamKey: (entry) => findStreamKey(queryClient, entry),
      },
      localSecret,
      ...changes,
    };
  }

  rows = (): readonly OpenedRumorRow[] => this.queryClient.getQueryData(channelQueryKey(this.channel.idHex)) ?? [];

  /** The state that the screen shows for a message; `undefined` once it is delivered. */
  shownState = (rumorId: EventId) => pendingSendStates(this.member.pubkey, this.channel.idHex).get(rumorId);

  #openPool(): RoutedRelayPool {
    const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
    return new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  }
}
