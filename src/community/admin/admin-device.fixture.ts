// For tests: the device of a user who runs a community on two relays, and the events that others publish there. All
// other relay addresses lead to the first of the two.
import { QueryClient } from '@tanstack/react-query';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { communityListChangeLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { addEditionBinding } from '#src/community/protocol/editions/build-control-edition.ts';
import { buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { editionBindingKey } from '#src/community/protocol/keys/entity-ids.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, ControlState, StreamRumor } from '#src/community/protocol/types.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import type { CommunityList, CommunityListAction } from '#src/community/sync/list/types.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { createCommunity } from './create/create-community.ts';
import type { OpenCommunityAccess } from './use-community-change.ts';

export const userOf = ({ pubkey, sk }: FixtureMember): SignedInUser => ({
  method: 'nsec',
  pubkey,
  signer: new SecretKeySigner(sk),
});

export class AdminDevice {
  readonly relays: readonly [TestRelay, TestRelay];
  readonly pool: RoutedRelayPool;
  /** For components that open their own sockets. */
  readonly socketClass: new (url: string) => WebSocket;
  readonly owner: FixtureMember;
  readonly user: SignedInUser;
  readonly queryClient = new QueryClient();
  #list: CommunityList | undefined;
  #communityId: CommunityId | undefined;

  private constructor(relays: readonly [TestRelay, TestRelay], owner: FixtureMember) {
    this.relays = relays;
    this.owner = owner;
    this.user = userOf(owner);
    const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
    this.socketClass = class extends WebSocket {
      constructor(url: string) {
        super(url.startsWith('ws://localhost') ? url : relays[0].url);
      }
    };
    this.pool = new RoutedRelayPool({ relaySets }, ((url) => new this.socketClass(url)) as OpenSocket);
  }

  static async open(owner = newMember()): Promise<AdminDevice> {
    await wipeLocalDatabases();
    return new AdminDevice([await startTestRelay(), await startTestRelay()], owner);
  }

  get urls() {
    return normalizeRelayList(this.relays.map(({ url }) => url));
  }

  readonly changeList = async (action: CommunityListAction): Promise<CommunityList> => {
    const { pool, queryClient, urls: relays, user } = this;
    return (this.#list = await mutateCommunityList({ pool, queryClient, relays, user }, action));
  };

  async found(name = 'Harbour'): Promise<void> {
    this.use((await createCommunity(this, { name, relays: this.urls })).communityId);
  }

  /** Gives the community new keys without carrying anything over. */
  async changeRoot(): Promise<void> {
    const { community } = this;
    const [epoch, controlRoot] = [community.rootEpoch + 1n, randomKey32()];
    const { pk: controlPk } = deriveControlSignerKey(controlRoot, community.id, epoch);
    const root = { epoch, key: randomKey32(), controlPk, controlRoot, refounder: this.owner.pubkey };
    const current = joinMaterialFromCommunity(withNewRoot(community, root, nowSeconds()), { relays: this.urls });
    await this.changeList({ type: 'refresh-current', current });
  }

  /** Selects the community that the other members refer to. */
  use(communityId: CommunityId): void {
    this.#communityId = communityId;
  }

  /** A community from before roles had ranks. */
  async foundWithoutRanks(): Promise<void> {
    const { community } = freshCommunity('Harbour', this.owner.pubkey, this.urls);
    const { id, idHex, relays } = community;
    const material = joinMaterialFromCommunity(community, { relays });
    const entry = { community_id: idHex, seed: material, current: material, added_at: nowMs() };
    await this.changeList({ type: 'add', entry });
    this.use(idHex);
    const fields = { version: 1, actorPubkey: this.owner.pubkey, createdAtSecs: nowSeconds() };
    const edition = buildMetadataEdition(id, { name: 'Harbour', relays }, fields);
    await publishControlEdition(this.pool, community, this.user.signer, edition);
  }

  /** With the keys that are currently in the account's list. */
  get community(): Community {
    const entry = this.#list?.entries.find(({ community_id }) => community_id === this.#communityId);
    return communityFromEntry(entry!)!;
  }

  /** Access as the owner, or as another user of this device. */
  access(user = this.user): OpenCommunityAccess {
    const { changeList, community, pool, queryClient, urls: relays } = this;
    return { changeList, community, pool, queryClient, relays, user };
  }

  /** The state that every member's device folds from everything on the relays. */
  async state(): Promise<ControlState> {
    const read = await foldControlPlaneExhaustive(this.pool, this.community);
    if (!read) throw new Error('The community could not be read');
    return read.folded;
  }

  /** Publishes an edition directly, bypassing the app's checks. */
  async writeByHand(author: FixtureMember, edition: StreamRumor): Promise<void> {
    const { community } = this;
    const bound = addEditionBinding(edition, editionBindingKey(community.id));
    const wrap = await wrapControlEdition(bound, controlWriteKey(community), userOf(author).signer);
    for (const relay of this.relays) relay.add(wrap);
  }

  async close(): Promise<void> {
    await this.pool.close();
    // A change of the account's list that is still being stored would otherwise count in the next test.
    await withTabLock(communityListChangeLock(this.owner.pubkey), async () => {});
    await runExitResets();
    clearFoldCache();
    await Promise.all(this.relays.map((relay) => relay.close()));
  }
}
