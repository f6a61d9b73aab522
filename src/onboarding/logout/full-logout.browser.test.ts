import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

interface TabWindow extends Window {
  accounts: typeof import('#src/accounts/login/switch-account.ts');
  records: typeof import('#src/accounts/login/login-record.ts');
  exit: typeof import('#src/accounts/login/account-exit.ts');
  store: typeof import('#src/core/store/local-db.ts');
  logout: typeof import('./log-out.ts');
  wipe: typeof import('./owed-wipe.ts');
  clearing: typeof import('./wipe-after-clearing.ts');
  created: typeof import('#src/core/store/new-database.ts');
}

const FILES = {
  accounts: 'accounts/login/switch-account',
  records: 'accounts/login/login-record',
  exit: 'accounts/login/account-exit',
  store: 'core/store/local-db',
  logout: 'onboarding/logout/log-out',
  wipe: 'onboarding/logout/owed-wipe',
  clearing: 'onboarding/logout/wipe-after-clearing',
  created: 'core/store/new-database',
};

const CHANNEL = 'c'.repeat(64);
const alice = nsecEncode(generateSecretKey());
const bob = nsecEncode(generateSecretKey());

beforeEach(() => localStorage.clear());
afterEach(() => {
  for (const frame of document.querySelectorAll('iframe.tab')) frame.remove();
});

/** Like another tab, a frame has its own modules and memory, but shares the storage. */
async function openTab() {
  const frame = document.createElement('iframe');
  frame.className = 'tab';
  const imports = Object.entries(FILES).map(
    ([name, file]) => `window.${name} = await import('${window.location.origin}/src/${file}.ts');`,
  );
  // Files served by the test runner load others through it.
  imports.unshift('window.__vitest_browser_runner__ = parent.__vitest_browser_runner__;');
  frame.srcdoc = `<script type="module">${imports.join('\n')} window.isReady = true;</script>`;
  document.body.append(frame);
  await vi.waitFor(() => expect(frame.contentWindow).toHaveProperty('isReady'), 10_000);
  const tab = frame.contentWindow as TabWindow;
  const left = new Promise<void>((resolve) =>
    tab.addEventListener('pagehide', () => {
      resolve();
      setTimeout(() => frame.remove());
    }),
  );
  return { ...tab, left };
}

/** Stores data of the account in every kind of storage that a page has. */
async function leaveTraces({ accounts, records, store }: TabWindow) {
  await accounts.addLogin(records.createNsecLogin(alice));
  localStorage.setItem('ostrel:app-config', '{}');
  localStorage.setItem('ostrel:font-scale', '120');
  sessionStorage.setItem('draft', 'hello');
  await store.getLocalDb().kv.set(CHANNEL, 'message');
  const other = indexedDB.open('sarvik-events');
  await new Promise((resolve) => other.addEventListener('success', resolve));
  other.result.close();
  await (await caches.open('ostrel-media-v1')).put('/picture', new Response('face'));
  const files = await navigator.storage.getDirectory();
  await files.getDirectoryHandle('sarvik-call-recordings', { create: true });
}

async function everythingStored() {
  const folders: string[] = [];
  for await (const name of (await navigator.storage.getDirectory()).keys()) folders.push(name);
  return {
    local: Object.fromEntries(Object.entries(localStorage)),
    session: Object.fromEntries(Object.entries(sessionStorage)),
    databases: (await indexedDB.databases()).map(({ name }) => name),
    caches: await caches.keys(),
    folders,
  };
}
/** What is left after a logout. The database contains the note that stops push notifications on this device. */
const CLEAN = {
  local: { 'ostrel:login': '[]', 'ostrel:font-scale': '120' },
  session: {},
  databases: ['ostrel-push-state'],
  caches: [],
  folders: [],
};

test('logging out deletes all data of the account, and other tabs don’t start before that is done', async () => {
  const first = await openTab();
  await leaveTraces(first);
  expect(Object.values(await everythingStored()).every((kind) => Object.keys(kind).length > 0)).toBe(true);
  first.exit.onBeforeAccountExit(() => new Promise(() => {})); // It gets some time, but no more.
  const second = await openTab();

  const order: string[] = [];
  void first.left.then(() => order.push('left'));
  void first.logout.logOut();
  await vi.waitFor(() => expect(localStorage.getItem('ostrel:owed-wipe')).not.toBeNull());
  await second.wipe.finishOwedWipe();
  order.push('started');
  expect(order).toEqual(['left', 'started']);
  expect(await everythingStored()).toEqual(CLEAN);
});

test('a wipe that was interrupted is finished once at the next start', async () => {
  const closed = await openTab();
  await leaveTraces(closed);
  closed.store.getLocalDb().close();
  localStorage.setItem('ostrel:owed-wipe', '1');

  const next = await openTab();
  await next.wipe.finishOwedWipe();
  expect(await everythingStored()).toEqual(CLEAN);
  await next.accounts.addLogin(next.records.createNsecLogin(alice));
  const signedIn = localStorage.getItem('ostrel:login');
  await (await openTab()).wipe.finishOwedWipe();
  expect(localStorage.getItem('ostrel:login')).toBe(signedIn);
});

const loseWhileLoading = ({ clearing, created }: TabWindow) => {
  created.setDatabaseLost(true);
  clearing.wipeAfterClearing();
};

test.each([
  ['an open page', ({ created }: TabWindow) => created.markNewDatabase({ put: () => {} } as never, true)],
  ['a loading page', loseWhileLoading],
])('if local storage is cleared after the databases of %s, the next one deletes what was restored', async (_, lose) => {
  const open = await openTab();
  await leaveTraces(open);
  open.clearing.wipeAfterClearing();
  const cleared = new Promise((resolve) => open.parent.frames[0]?.addEventListener('storage', resolve, { once: true }));
  const stored = Object.entries(localStorage);
  localStorage.clear();
  await cleared;
  expect(localStorage.getItem('ostrel:owed-wipe')).toBeNull(); // The databases still exist.

  for (const [key, value] of stored) localStorage.setItem(key, value);
  lose(open);
  localStorage.clear();
  await vi.waitFor(() => expect(localStorage.getItem('ostrel:owed-wipe')).not.toBeNull());
  open.store.getLocalDb().close();
  open.frameElement?.remove();
  await (await openTab()).wipe.finishOwedWipe();
  expect(await everythingStored()).toEqual({ ...CLEAN, local: { 'ostrel:login': '[]' } });
});

test('a tab removes what a former account has left in it, even if another tab has wiped the device', async () => {
  const tab = await openTab();
  sessionStorage.setItem('draft', 'hello');
  sessionStorage.setItem('ostrel:accepted-invite', 'naddr1');
  await tab.wipe.finishOwedWipe();
  expect(Object.fromEntries(Object.entries(sessionStorage))).toEqual({ 'ostrel:accepted-invite': 'naddr1' });

  const [leaving, staying] = [CHANNEL, 'd'.repeat(64)];
  localStorage.setItem('ostrel:active-pubkey', staying);
  for (const account of [leaving, staying]) sessionStorage.setItem(`ostrel:presence:${account}`, '{}');
  await tab.wipe.finishOwedWipe();
  expect(Object.keys(sessionStorage).toSorted()).toEqual(['ostrel:accepted-invite', `ostrel:presence:${staying}`]);
});

test('logging out while another account is logged in switches to that account and wipes nothing', async () => {
  const tab = await openTab();
  await leaveTraces(tab);
  const [first] = JSON.parse(localStorage.getItem('ostrel:login') ?? '') as { pubkey: string }[];
  void tab.accounts.addLogin(tab.records.createNsecLogin(bob));
  await tab.left;
  const asBob = await openTab();
  void asBob.logout.logOut();
  await asBob.left;
  const { local, caches: kept } = await everythingStored();
  expect(JSON.parse(local['ostrel:login'] ?? '')).toEqual([first]);
  expect(kept).toEqual(['ostrel-media-v1']);
  expect(await (await openTab()).store.getLocalDb().kv.get(CHANNEL)).toBe('message');
});
