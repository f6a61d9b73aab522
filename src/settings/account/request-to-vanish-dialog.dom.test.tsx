import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { leftAccounts } from '#src/accounts/login/left-accounts.ts';
import { readStoredLogins } from '#src/accounts/login/logins.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { LOGIN_KEY, OWED_WIPE_KEY } from '#src/core/names/storage-keys.ts';
import { until } from '#src/core/until.fixture.ts';
import { RequestToVanishDialog } from './request-to-vanish-dialog.tsx';

const missing = vi.hoisted((): string[] => []);
vi.mock('./request-to-vanish.ts', () => ({ requestToVanish: async () => ({ missing: [...missing] }) }));
vi.mock('#src/core/relay/nostr-provider.tsx', async (original) => ({
  ...(await original<object>()),
  useNostr: () => ({ nostr: {} }),
}));
vi.mock('#src/accounts/lists/groups/use-user-group-list.ts', () => ({ useUserGroupList: () => ({}) }));

const login = (id: string) => {
  const key = generateSecretKey();
  return { id, type: 'nsec', pubkey: getPublicKey(key), data: { nsec: nsecEncode(key) } };
};

test('whoever reads that the account is deleted is signed out at the next start, but not while a relay refuses', async () => {
  const [deleted, other] = [login('a'), login('b')];
  const root = createRoot(document.createElement('div'));
  const isWipeOwed = () => localStorage.getItem(OWED_WIPE_KEY) !== null;
  const deleteAccount = async (answer: string, ...logins: readonly object[]) => {
    localStorage.setItem(LOGIN_KEY, JSON.stringify(logins));
    await act(async () =>
      root.render(
        <AppContext value={settingsOf({})}>
          <QueryClientProvider client={new QueryClient()}>
            <RequestToVanishDialog key={logins.length} onClose={() => {}} />
          </QueryClientProvider>
        </AppContext>,
      ),
    );
    for (const box of document.querySelectorAll<HTMLElement>('[role=checkbox]')) await act(async () => box.click());
    const button = [...document.querySelectorAll('button')].find((item) => item.textContent === 'Delete Account')!;
    expect(isWipeOwed()).toBe(false);
    await act(async () => button.click());
    await until(() => expect(document.body.textContent).toContain(answer));
  };
  missing.push('wss://busy.example');
  await deleteAccount('haven’t accepted the request to delete your data: busy.example', deleted, other, login('c'));
  expect([isWipeOwed(), leftAccounts(), (await readStoredLogins()).length]).toEqual([false, [], 3]);
  missing.pop();
  await deleteAccount('You are being logged out', deleted, other);
  expect([isWipeOwed(), leftAccounts()]).toEqual([false, [deleted.pubkey]]);
  expect((await readStoredLogins()).map(({ id }) => id)).toEqual(['b']);
  await deleteAccount('You are being logged out', deleted);
  expect(isWipeOwed()).toBe(true);
  await act(async () => root.unmount());
});
