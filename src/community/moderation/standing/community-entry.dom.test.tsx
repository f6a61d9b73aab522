import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadLogins } from '#src/accounts/login/logins.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import type { CommunityList } from '#src/community/sync/list/types.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { CommunityEntry } from './community-entry.tsx';

const settings = vi.hoisted(() => {
  const env = { OSTREL_APPLY: '', OSTREL_INVITE_URL: '' };
  Object.assign(globalThis, { ENV: env });
  return env;
});
const community_id = 'c'.repeat(64);
const me = newMember();
let relay: TestRelay;
let close = () => {};

beforeEach(async () => {
  relay = await openScreenRelay();
  signIn(me);
  // The settings are read when the program starts, which here is when the gate's code is first needed.
  settings.OSTREL_INVITE_URL ||= buildInviteLink('https://ostrel.example', me.pubkey, new Uint8Array(16), [relay.url]);
});
afterEach(() => close());

function open(list?: CommunityList): () => string {
  const queryClient = new QueryClient();
  if (list) queryClient.setQueryData(communityListKey(me.pubkey), { list });
  let screen: HTMLElement | null = null;
  close = showScreen(
    <div ref={(element) => void (screen = element)}>
      <CommunityEntry communityId={community_id}>inside</CommunityEntry>
    </div>,
    queryClient,
  );
  return () => screen?.textContent ?? '';
}
const askedForInvite = () => JSON.stringify(relay.received).includes(`"kinds":[${INVITE_BUNDLE_KIND}]`);

test('a newcomer is taken in at once; who has left the community is asked first', async () => {
  const left = open({ entries: [], tombstones: [{ community_id, removed_at: 5 }] });
  await vi.waitFor(() => expect(left()).toContain('Join OSTREL with your current account.'));
  expect(askedForInvite()).toBe(false);
  close();

  const isNew = open({ entries: [], tombstones: [] });
  await vi.waitFor(() => expect(askedForInvite()).toBe(true));
  await vi.waitFor(() => expect(isNew()).toContain("Couldn't find that invite on its relays."));
});

test('the banned read what happened, and are offered nothing that is refused', async () => {
  const screen = open({ entries: [], tombstones: [{ community_id, removed_at: 5, removed_by: 'ban' }] });
  await vi.waitFor(() => expect(screen()).toContain('A moderator banned you from the community'));
  expect(screen()).not.toContain('Join');
});

test('somebody whose signer can only sign reads what is missing, instead of waiting for ever', async () => {
  localStorage.setItem(LOGIN_KEY, JSON.stringify([{ id: 'b', type: 'extension', pubkey: me.pubkey, data: null }]));
  await loadLogins();
  vi.stubGlobal('nostr', { getPublicKey: async () => me.pubkey });
  const screen = open(undefined);
  await vi.waitFor(() => expect(screen()).toContain('your browser extension can’t decrypt'));
});
