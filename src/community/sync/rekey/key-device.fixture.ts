// For tests: a member's device with its own copy of a community's keys. Modules hold what a page keeps in memory, so a
// test imports this one anew for each device.
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayClient, RequestOptions } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearFoldCache, writeFolded } from '#src/core/store/fold-cache.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { guestbookHistory } from '#src/community/protocol/guestbook/guestbook-history.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { currentMembers, latestGuestbookStates } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, CommunityChannel, ControlState, StreamKey } from '#src/community/protocol/types.ts';
import type { FixtureMember } from '../channel.fixture.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { foldControlFromStore } from '../control/fold-control.ts';
import { guestbookCoalesceOptions } from '../control/guestbook-context.ts';
import { nextEditionFields } from '../control/next-edition.ts';
import { readControlPlane } from '../control/planes/read-planes.ts';
import { publishControlEdition } from '../control/publish-control-edition.ts';
import { collectWriterMaterial } from '../keys/collect-writer-material.ts';
import { canSendInChannel } from '../keys/writer-binding.ts';
import { loadWriterKeys } from '../keys/writer-keys.ts';
import { applyCommunityListAction } from '../list/apply-list-action.ts';
import { joinMaterialFromCommunity } from '../list/join-material.ts';
import type { CommunityList } from '../list/types.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { fillGuestbookAddresses } from '../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { runCommunityDuties } from '../duties/run-community-duties.ts';
import { SettleJournal } from '../duties/settle-journal.ts';
import { startCommunityDuties } from '../duties/start-community-duties.ts';
import type { DutySetup } from '../duties/types.ts';
import { adoptDeliveredKeys, adoptHistory, channelsWithHistory, channelsWithoutKey } from './adopt-delivered-keys.ts';
import { carryLateEditions } from './carry-late-editions.ts';
import { communityNow } from './community-now.ts';
import { followChannelKeys } from './follow-channel-keys.ts';
import { followRoot, type RootStanding } from './follow-root.ts';
import { keyReaderOf } from './key-reader.ts';
import { accessDeliveriesOf, readChannelAccessDeliveries } from './read-access-deliveries.ts';
import { refoundCommunity } from './refound-community.ts';
import { rekeyChannel } from './rekey-channel.ts';
import { sendKeyRumor } from './send-key-rumor.ts';
import { wasLeftBehind } from './was-left-behind.ts';
import type { ChannelRekeyRequest, RefoundAccess, RefoundRequest } from './types.ts';

const NO_RELAYS = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

export class KeyDevice {
  readonly member: FixtureMember;
  readonly access: RefoundAccess;
  readonly #idHex: Community['idHex'];
  #pool = openPool();
  #list: CommunityList;
  readonly settleJournal: SettleJournal;
  /** Counts everything that others could notice: events sent, and changes to the account's list. */
  actCount = 0;
  /** The device goes offline before it exceeds this count. */
  actLimit = Number.POSITIVE_INFINITY;
  /** Runs before each request that lets all others go first. */
  beforePatientRequest: () => void | Promise<void> = () => {};
  /** Runs before each signature, like a prompt of the account's signer. */
  beforeSigning: () => void | Promise<void> = () => {};

  constructor(member: FixtureMember, community: Community) {
    this.member = member;
    this.#idHex = community.idHex;
    this.#list = listOf(community, nowMs() - 60_000);
    this.settleJournal = new SettleJournal(community.idHex, member.pubkey);
    const keySigner = new SecretKeySigner(member.sk);
    const signer: Signer = {
      getPublicKey: async () => member.pubkey,
      nip44: keySigner.nip44,
      signEvent: async (template) => {
        await this.beforeSigning();
        return keySigner.signEvent(template);
      },
    };
    this.access = {
      pool: { relay: (url) => this.#client(url) },
      user: { method: 'nsec', pubkey: member.pubkey, signer },
      secrets: getLocalDb().kv,
      entryNow: () => this.#list.entries[0],
      readList: async () => {},
      changeList: async (action) => {
        this.#act();
        this.#list = applyCommunityListAction(this.#list, action);
      },
      moveApplyForm: async () => {},
      hasInviteLinks: async () => false,
      renewInviteLinks: async () => {},
      loadMembers,
    };
  }

  get community(): Community {
    return communityNow(this.access, this.#idHex)!;
  }

  /** Replaces the device's keys by those of `community`, as an invite would. */
  enter(community: Community): void {
    this.#list = listOf(community, nowMs());
  }

  /** Clears memory and keeps storage, like a reload. */
  async reload(): Promise<void> {
    await this.#pool.close();
    await runExitResets();
    resetKvPrefixMaps();
    clearFoldCache();
    this.#pool = openPool();
    this.actLimit = Number.POSITIVE_INFINITY;
  }

  close = (): Promise<void> => this.#pool.close();

  async state(): Promise<ControlState> {
    await readControlPlane(this.access.pool, this.community);
    return foldControlFromStore(this.community);
  }

  /** Adopts all keys available to this member. `known`: the last state that the device has seen. */
  async follow(known?: ControlState): Promise<RootStanding> {
    const followOnce = async () =>
      followRoot(this.access, this.community, known ?? (await this.state()), this.access.entryNow(this.#idHex)!);
    let standing = await followOnce();
    while (standing === 'moved') standing = await followOnce();
    while (await this.followChannels(known));
    return standing;
  }

  /** Without looking for a new root. In the app, the two checks run concurrently. */
  followChannels = async (known?: ControlState): Promise<boolean> =>
    followChannelKeys(this.access, this.community, known ?? (await this.state()), this.access.entryNow(this.#idHex)!);

  wasLeftBehind = (): Promise<boolean> =>
    wasLeftBehind(this.access.pool, this.access.user, this.access.entryNow(this.#idHex)!);

  /** Republishes this member's late changes under the current root. */
  carryLate = (): Promise<number> => carryLateEditions(this.access.pool, this.community, this.member.pubkey);

  /** Runs the device's periodic duties until none is left. */
  async runDuties(): Promise<void> {
    const signal = new AbortController().signal;
    while (await runCommunityDuties(this.#dutySetup, this.settleJournal, signal));
  }

  /** Runs them automatically, like an open page. */
  startDuties = (): Release => startCommunityDuties(this.#dutySetup);

  get #dutySetup(): DutySetup {
    return {
      access: this.access,
      idHex: this.#idHex,
      loadGuestbook: async (community, control) => {
        const rumors = await fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));
        const context = guestbookCoalesceOptions(community, control, nowMs());
        const members = latestGuestbookStates(rumors, context);
        return { members, history: guestbookHistory(rumors, context), isWalked: true };
      },
      onGuestbookWalked: () => {},
    };
  }

  /** Adopts keys and history that others have delivered. */
  async collectKeys(): Promise<void> {
    const { access, community, member } = this;
    const state = await this.state();
    await adoptDeliveredKeys(access, community, state, channelsWithoutKey(state, community, member.pubkey));
    const wanted = channelsWithHistory(state, this.community, member.pubkey);
    await adoptHistory(access, this.community, state, wanted);
  }

  async collectWriterKeys(channelId: ChannelId): Promise<void> {
    const { access, community, member } = this;
    const { pool, secrets } = access;
    const deliveries = accessDeliveriesOf(await readChannelAccessDeliveries(pool, community, [channelId]));
    const { decrypt } = keyReaderOf(access.user)!;
    const state = await this.state();
    await collectWriterMaterial(secrets, deliveries, state, community.id, channelId, member.pubkey, decrypt);
  }

  /** Whether the member can write with the keys on this device. */
  async canWrite(channelId: ChannelId): Promise<boolean> {
    await loadWriterKeys(this.access.secrets);
    return canSendInChannel(await this.state(), this.community.id, channelId, this.member.pubkey);
  }

  refound = (request: Partial<RefoundRequest>): Promise<boolean> =>
    refoundCommunity(this.access, this.community, { keep: [], exclude: [], ...request });

  rekeyChannel = async (request: ChannelRekeyRequest): Promise<void> =>
    rekeyChannel(this.access, this.community, await this.state(), request);

  /** Publishes the next edition of a control entity, such as a channel or a role. */
  async write(vsk: string, entityId: Uint8Array, content: string): Promise<void> {
    const fields = nextEditionFields(await this.#shownState(), this.community.id, this.member.pubkey, entityId);
    await this.#publish(buildControlEditionRumor({ ...fields, vsk, entityId, content }));
  }

  async ban(...targets: readonly Pubkey[]): Promise<void> {
    const state = await this.#shownState();
    const { id } = this.community;
    const fields = nextEditionFields(state, id, this.member.pubkey, banListEntityId(id));
    await this.#publish(buildBanListEdition(id, [...state.banned, ...targets], fields));
  }

  /** Also saves the state, as the screen does on which the change is made. */
  async #shownState(): Promise<ControlState> {
    const state = await this.state();
    await writeFolded(foldStateKey(this.#idHex), state);
    return state;
  }

  async join(): Promise<void> {
    const rumor = buildJoinRumor(this.member.pubkey, nowMs());
    await this.#send(rumor, currentGuestbookStreamKey(this.community));
  }

  /** Sends under the newest key that this device has. */
  async say(channelId: ChannelId, content: string): Promise<void> {
    const { current } = await this.#channel(channelId);
    const tags = channelBindingTags(channelId, current.epoch);
    const rumor = buildStreamRumor({ kind: CHAT_MESSAGE_KIND, content, tags, pubkey: this.member.pubkey, ms: nowMs() });
    await this.#send(rumor, current.group);
  }

  /** The texts that this device can open in a channel. */
  async read(channelId: ChannelId): Promise<string[]> {
    const channel = await this.#channel(channelId).catch(() => undefined);
    if (!channel) return [];
    const authors = channel.streams.map(({ group }) => group.pk);
    const wraps = await Promise.all(
      this.community.relays.map((relay) =>
        this.#pool
          .relay(relay)
          .query([{ kinds: [STREAM_WRAP_KIND], authors }], { signal: AbortSignal.timeout(2_000) })
          .catch(() => []),
      ),
    );
    const rows = await openChatBatch(wraps.flat(), channel);
    return [...new Set(rows.map(({ content }) => content))].toSorted();
  }

  async #channel(channelId: ChannelId): Promise<CommunityChannel> {
    const channels = buildCommunityChannelList(this.community, await this.state());
    const channel = channels.find(({ idHex }) => idHex === channelId);
    if (!channel) throw new Error('This device does not hold the channel');
    return channel;
  }

  #publish(rumor: Parameters<typeof publishControlEdition>[3]): Promise<void> {
    return publishControlEdition(this.access.pool, this.community, this.access.user.signer, rumor);
  }

  async #send(rumor: Parameters<typeof sendKeyRumor>[3], streamKey: StreamKey): Promise<void> {
    const { pool, user } = this.access;
    await sendKeyRumor(pool, this.community.relays, user.signer, rumor, streamKey);
  }

  #client(url: string): RelayClient {
    const client = this.#pool.relay(url);
    const turnOf = async ({ turn }: RequestOptions = {}) => turn && this.beforePatientRequest();
    return {
      query: async (filters, options) => turnOf(options).then(() => client.query(filters, options)),
      queryStrict: async (filters, options) => turnOf(options).then(() => client.queryStrict(filters, options)),
      req: (filters, options) => client.req(filters, options),
      event: async (event, options) => {
        this.#act();
        await client.event(event, options);
      },
    };
  }

  #act(): void {
    if (this.actCount >= this.actLimit) throw new Error('the device is gone');
    this.actCount++;
  }
}

/** Makes the next change of these devices concurrent: none publishes before all have read the others' state. */
export function actAtOnce(...devices: readonly KeyDevice[]): void {
  let remaining = devices.length;
  let begin = () => {};
  const haveAllRead = new Promise<void>((resolve) => (begin = resolve));
  for (const device of devices) {
    device.beforeSigning = () => {
      device.beforeSigning = () => {};
      remaining--;
      if (remaining === 0) begin();
      return haveAllRead;
    };
  }
}

function listOf(community: Community, added_at: number): CommunityList {
  const current = joinMaterialFromCommunity(community, { relays: community.relays });
  return { entries: [{ community_id: community.idHex, current, added_at }], tombstones: [] };
}

async function loadMembers(community: Community, state: ControlState): Promise<ReadonlySet<Pubkey>> {
  const rumors = await fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));
  const latest = latestGuestbookStates(rumors, guestbookCoalesceOptions(community, state, nowMs()));
  return currentMembers(latest, new Map(), state.banned);
}

function openPool(): RoutedRelayPool {
  const pool = new RoutedRelayPool({ relaySets: NO_RELAYS });
  pool.watch(); // keeps it connected until it is closed
  return pool;
}
