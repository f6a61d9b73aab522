import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';

interface TabWindow extends Window {
  current: typeof import('./current-user.ts');
  logins: typeof import('./logins.ts');
  accounts: typeof import('./switch-account.ts');
  records: typeof import('./login-record.ts');
  exit: typeof import('./account-exit.ts');
}

const FILES = {
  current: 'current-user',
  logins: 'logins',
  accounts: 'switch-account',
  records: 'login-record',
  exit: 'account-exit',
};

const alice = generateSecretKey();
const bob = generateSecretKey();

beforeEach(() => localStorage.clear());
afterEach(() => {
  for (const frame of document.querySelectorAll('iframe.tab')) frame.remove();
});

/** Like another tab, a frame has its own modules and memory, and shares the storage. */
async function openTab() {
  const frame = document.createElement('iframe');
  frame.className = 'tab';
  const urlOf = (file: string) => `${window.location.origin}/src/accounts/login/${file}.ts`;
  const imports = Object.entries(FILES).map(([name, file]) => `window.${name} = await import('${urlOf(file)}');`);
  // Files served by the test runner load others through this global.
  imports.unshift('window.__vitest_browser_runner__ = parent.__vitest_browser_runner__;');
  const script = `${imports.join('\n')} (await import('${urlOf('watch-logins')}')).watchLogins(); window.isReady = true;`;
  frame.srcdoc = `<script type="module">${script}</script>`;
  document.body.append(frame);
  await vi.waitFor(() => expect(frame.contentWindow).toHaveProperty('isReady'));
  const tab = frame.contentWindow as TabWindow;
  const hasLeft = vi.fn<() => void>();
  // Removes the frame when it reloads, because this test doesn't need the new page.
  tab.addEventListener('pagehide', () => {
    hasLeft();
    setTimeout(() => frame.remove());
  });
  const { current } = tab; // After a reload the window is a different one.
  const sign = (): Promise<NostrEvent> | undefined =>
    current.getCurrentUser().user?.signer.signEvent({ kind: 1, content: '', tags: [], created_at: 1 });
  return { ...tab, hasLeft, sign, pubkey: () => current.getCurrentUser().user?.pubkey };
}

test('leaving an account in one tab stops the other tab from signing for it, and reloads both', async () => {
  const first = await openTab();
  await first.accounts.addLogin(first.records.createNsecLogin(nsecEncode(alice)));
  const second = await openTab();
  expect([first.pubkey(), second.pubkey()]).toEqual([getPublicKey(alice), getPublicKey(alice)]);
  expect(await second.sign()).toMatchObject({ pubkey: getPublicKey(alice) });

  let finishLeaving = () => {};
  first.exit.onBeforeAccountExit(() => new Promise((resolve) => void (finishLeaving = resolve)));
  void first.accounts.addLogin(first.records.createNsecLogin(nsecEncode(bob)));
  await vi.waitFor(() => expect(second.sign()).rejects.toMatchObject({ message: expect.stringContaining('was left') }));
  // The tab that leaves can still sign its last events.
  expect(await first.sign()).toMatchObject({ pubkey: getPublicKey(alice) });
  finishLeaving();
  await vi.waitFor(() => expect([first, second].map(({ hasLeft }) => hasLeft.mock.calls.length)).toEqual([1, 1]));

  const third = await openTab();
  expect([third.pubkey(), third.logins.getLogins().length]).toEqual([getPublicKey(bob), 2]);
});
