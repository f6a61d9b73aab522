import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import {
  buildJoinRumor,
  buildLeaveRumor,
  buildSnapshotRumors,
} from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community, StreamRumor } from '#src/community/protocol/types.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import type { MemberRow } from './member-rows.ts';
import { useMemberRows } from './use-member-rows.ts';

const [me, left, forgotten] = [newMember(), newMember(), newMember()];
let relay: TestRelay;
let close = () => {};

beforeEach(async () => {
  await wipeLocalDatabases();
  relay = await openScreenRelay();
  signIn(me);
});
afterEach(async () => {
  close();
  await runExitResets();
  clearFoldCache();
});

test('useMemberRows marks members omitted by a change of keys, and drops those who left', async () => {
  const town = new InvitedCommunity([relay.url], me);
  const root = randomKey32();
  const { controlPk: _, controlRoot: __, ...rest } = town.community;
  const community: Community = {
    ...rest,
    root,
    rootEpoch: 1n,
    heldRoots: [{ epoch: 1n, key: root, refounder: me.pubkey }, ...rest.heldRoots],
  };
  const cutMs = 1_700_000_000_000;
  const write = ({ sk }: FixtureMember, rumor: StreamRumor, at: Community) =>
    wrapGuestbookRumor(rumor, currentGuestbookStreamKey(at), new SecretKeySigner(sk));
  const [snapshot] = buildSnapshotRumors(me.pubkey, [me.pubkey, left.pubkey], 'a'.repeat(64), cutMs);
  relay.add(
    await town.newChannel('general', community),
    await write(me, snapshot!, community),
    await write(forgotten, buildJoinRumor(forgotten.pubkey, cutMs - 5_000), town.community),
    await write(left, buildLeaveRumor(left.pubkey, cutMs + 5_000), community),
  );
  // The page considers all of them members, because they have roles.
  const members = [me, left, forgotten].map(({ pubkey }) => pubkey);
  const page = { channels: [], community, control: undefined, me: me.pubkey, members, owner: me.pubkey };
  let rows: readonly MemberRow[] = [];
  function Screen() {
    ({ rows } = useMemberRows());
    return null;
  }
  close = showScreen(
    <CommunityPageContext value={page as unknown as CommunityPage}>
      <Screen />
    </CommunityPageContext>,
  );
  await vi.waitFor(() =>
    expect(rows.map(({ omitted, pubkey }) => [pubkey, omitted])).toEqual([
      [me.pubkey, false],
      [forgotten.pubkey, true],
    ]),
  );
});
