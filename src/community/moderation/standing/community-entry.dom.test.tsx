import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { nsecEncode } from 'nostr-tools/nip19';
import { useEffect } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadLogins } from '#src/accounts/login/logins.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { VAULT_DATABASE } from '#src/core/names/databases.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { useIsPageCovered } from '#src/core/sync/page-cover.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { writeDissolvedAt } from '#src/community/sync/control/dissolution.ts';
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
let screen: HTMLElement | null = null;
let close = () => {};

beforeEach(async () => {
  relay = await openScreenRelay();
  signIn(me);
  // Set before the gate is imported, because the settings are read when its module is loaded.
  settings.OSTREL_INVITE_URL ||= buildInviteLink('https://ostrel.example', me.pubkey, new Uint8Array(16), [relay.url]);
});
afterEach(() => close());

function open(list?: CommunityList, decryptFailed = false): () => string {
  const queryClient = new QueryClient();
  if (list) queryClient.setQueryData(communityListKey(me.pubkey), { list, decryptFailed });
  close = showScreen(
    <div ref={(element) => void (screen = element)}>
      <CommunityEntry communityId={community_id}>inside</CommunityEntry>
      <OtherServices />
    </div>,
    queryClient,
  );
  return () => screen?.textContent ?? '';
}
/** Whether other services had to wait, each time that this changed. */
let waits: boolean[] = [];
function OtherServices() {
  const isWaiting = useIsPageCovered();
  useEffect(() => void waits.push(isWaiting), [isWaiting]);
  return null;
}
const askedForInvite = () => JSON.stringify(relay.received).includes(`"kinds":[${INVITE_BUNDLE_KIND}]`);

test('a new user joins immediately, and a user who has left is asked first', async () => {
  const left = open({ entries: [], tombstones: [{ community_id, removed_at: 5 }] });
  await vi.waitFor(() => expect(left()).toContain('Join OSTREL with your current account.'));
  expect(askedForInvite()).toBe(false);
  close();

  waits = [];
  const isNew = open({ entries: [], tombstones: [] });
  await vi.waitFor(() => expect(askedForInvite()).toBe(true));
  await vi.waitFor(() => expect(isNew()).toContain("Couldn't find that invite on its relays."));
  await vi.waitFor(() => expect([waits.includes(true), waits.at(-1)]).toEqual([true, false]));
});

test('a banned user sees the reason, and no offer to join', async () => {
  const screen = open({ entries: [], tombstones: [{ community_id, removed_at: 5, removed_by: 'ban' }] });
  await vi.waitFor(() => expect(screen()).toContain('A moderator banned you from the community'));
  expect(screen()).not.toContain('Join');
});

test('a user who has left is not offered to rejoin a dissolved community', async () => {
  await writeDissolvedAt(community_id as CommunityId, 5_000);
  const screen = open({ entries: [], tombstones: [{ community_id, removed_at: 5 }] });
  await vi.waitFor(() => expect(screen()).toContain('This community was dissolved by its owner'));
  expect(screen()).not.toContain('Join');
});

test('a user whose signer cannot decrypt sees an error instead of a loading screen', async () => {
  localStorage.setItem(LOGIN_KEY, JSON.stringify([{ id: 'b', type: 'extension', pubkey: me.pubkey, data: null }]));
  await loadLogins();
  vi.stubGlobal('nostr', { getPublicKey: async () => me.pubkey });
  const screen = open(undefined);
  await vi.waitFor(() => expect(screen()).toContain('your browser extension can’t decrypt'));
});

test('if the browser can’t open its storage, a user with a key there is not referred to a signer', async () => {
  const nsec = JSON.stringify({ v: 1, enc: 'vault', data: '' });
  localStorage.setItem(LOGIN_KEY, JSON.stringify([{ id: 'b', type: 'nsec', pubkey: me.pubkey, data: { nsec } }]));
  await loadLogins();
  const openDatabase = indexedDB.open.bind(indexedDB);
  const opening = vi.spyOn(indexedDB, 'open').mockImplementation((name, version) => {
    if (name === VAULT_DATABASE) throw new DOMException('Encountered full disk', 'QuotaExceededError');
    return openDatabase(name, version);
  });
  const screen = open({ entries: [], tombstones: [] }, true);
  await vi.waitFor(() => expect(screen()).toContain('This browser can’t open its storage'));
  expect(screen()).not.toContain('signer');
  opening.mockRestore();
});

test('a user outside the community can switch to another signed-in account', async () => {
  const other = newMember();
  const stored = JSON.parse(localStorage.getItem(LOGIN_KEY) ?? '[]') as object[];
  const login = { id: 'b', type: 'nsec', pubkey: other.pubkey, data: { nsec: nsecEncode(other.sk) } };
  localStorage.setItem(LOGIN_KEY, JSON.stringify([...stored, login]));
  await loadLogins();
  const reload = vi.spyOn(window.location, 'assign').mockImplementation(() => {});
  open({ entries: [], tombstones: [{ community_id, removed_at: 5 }] });
  const way = await vi.waitUntil(() => screen?.querySelector<HTMLElement>('[aria-label="Switch account"] button'));
  way.click();
  await vi.waitFor(() => expect(reload).toHaveBeenCalled());
  expect(getActivePubkey()).toBe(other.pubkey);
});
