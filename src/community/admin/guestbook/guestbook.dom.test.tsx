import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildJoinRumor, buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { InvitedCommunity } from '../invited-community.fixture.ts';
import { useGuestbookMembers } from './guestbook-members.ts';
import { useGuestbookModeration } from './use-guestbook-moderation.ts';
import { useGuestbookPublish } from './use-guestbook-publish.ts';
import { useRestoreOwnJoin } from './use-restore-own-join.ts';

const NOBODY: ReadonlyMap<Pubkey, number> = new Map();
/** The signed-in user. */
const me = newMember();
const member = newMember();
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

const joinOf = ({ pubkey, sk }: typeof member, community: Community, ms: number) =>
  wrapGuestbookRumor(buildJoinRumor(pubkey, ms), currentGuestbookStreamKey(community), new SecretKeySigner(sk));

test('the moderator’s device immediately shows a time-out, a nickname and a kick', async () => {
  const town = new InvitedCommunity([relay.url], me);
  // A join with a future date doesn't protect a member from being kicked.
  relay.add(await town.newChannel('general'), await joinOf(member, town.community, Date.now() + 59 * 60_000));
  let members = new Set<Pubkey>();
  let moderation: ReturnType<typeof useGuestbookModeration>;
  let publish: ReturnType<typeof useGuestbookPublish>['mutateAsync'];
  function Screen() {
    ({ members } = useGuestbookMembers(town.community, NOBODY));
    moderation = useGuestbookModeration(town.community);
    publish = useGuestbookPublish(town.community).mutateAsync;
    return null;
  }
  close = showScreen(<Screen />);
  await vi.waitFor(() => expect([...members]).toEqual([member.pubkey]));
  await vi.waitFor(() => expect(moderation.mayTimeout(member.pubkey)).toBe(true));
  expect(moderation!.mayTimeout(me.pubkey)).toBe(false);

  const endOf = () => moderation.timeouts?.get(member.pubkey)?.until;
  await moderation!.timeout(member.pubkey, 1e7);
  await vi.waitFor(() => expect(endOf()).toBeGreaterThan(0));
  expect(endOf()! - Math.floor(Date.now() / 1000)).toBeLessThanOrEqual(2_419_200); // 28 days
  await moderation!.timeout(member.pubkey, 0);
  await vi.waitFor(() => expect(endOf()).toBe(0));

  await moderation!.setNickname(member.pubkey, ' Skipper ');
  await vi.waitFor(() => expect(moderation.nicknames?.get(member.pubkey)).toBe('Skipper'));
  await expect(moderation!.setNickname(member.pubkey, 'x'.repeat(33))).rejects.toThrow('at most 32 characters');
  await moderation!.setNickname(member.pubkey, '');
  await vi.waitFor(() => expect(moderation.nicknames?.has(member.pubkey)).toBe(false));

  await publish!({ type: 'kick', target: member.pubkey });
  await vi.waitFor(() => expect(members.size).toBe(0));
});

test('a member’s join is written again with the date of the new root if its snapshot lacks it', async () => {
  const town = new InvitedCommunity([relay.url]);
  const root = randomKey32();
  const { controlPk: _, controlRoot: __, ...rest } = town.community;
  const community: Community = {
    ...rest,
    root,
    rootEpoch: 1n,
    heldRoots: [{ epoch: 1n, key: root, refounder: town.owner.pubkey }, ...rest.heldRoots],
  };
  const cutMs = 1_700_000_000_000;
  const [snapshot] = buildSnapshotRumors(town.owner.pubkey, [town.owner.pubkey], 'a'.repeat(64), cutMs);
  relay.add(
    await town.newChannel('general', community),
    await joinOf(me, town.community, cutMs - 5_000),
    await wrapGuestbookRumor(snapshot!, currentGuestbookStreamKey(community), town.ownerSigner),
  );
  const key = currentGuestbookStreamKey(community);
  const entries = () =>
    relay.events.filter(({ pubkey }) => pubkey === key.pk).map((wrap) => openStreamRumor(wrap, key));
  function Screen() {
    useRestoreOwnJoin(community);
    return null;
  }
  close = showScreen(<Screen />);
  const restored = expect.objectContaining({ author: me.pubkey, content: 'join', ms: cutMs });
  await vi.waitFor(() => expect(entries()).toContainEqual(restored));
});
