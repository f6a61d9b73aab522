import { beforeEach, expect, test, vi } from 'vitest';
import { parsePubkey, type Pubkey } from '../contracts/ids.ts';
import { APP_CONFIG_STORAGE_KEY as KEY } from '../names/storage-keys.ts';
import { claimLegacyAccountConfig, mergeAccountConfig } from './account-config.ts';

const alice = parsePubkey('a'.repeat(64)) as Pubkey;
const bob = parsePubkey('b'.repeat(64)) as Pubkey;

beforeEach(() => {
  localStorage.clear();
  vi.resetModules();
});

test('only the first account inherits the signed-out settings, and again if it loses its own', () => {
  localStorage.setItem(KEY, '{"theme":"light"}');
  claimLegacyAccountConfig(KEY, alice);
  claimLegacyAccountConfig(KEY, bob);
  expect(localStorage.getItem(`${KEY}:${bob}`)).toBeNull();
  localStorage.removeItem(`${KEY}:${alice}`);
  mergeAccountConfig(KEY, alice, { showDiscover: false });
  expect(localStorage.getItem(`${KEY}:${alice}`)).toBe('{"theme":"light","showDiscover":false}');
});

test('a failed write leaves the signed-out settings unclaimed', () => {
  localStorage.setItem(KEY, '{}');
  const full = () => {
    throw new Error('full');
  };
  vi.stubGlobal('localStorage', { getItem: localStorage.getItem.bind(localStorage), setItem: full });
  claimLegacyAccountConfig(KEY, alice);
  vi.unstubAllGlobals();
  claimLegacyAccountConfig(KEY, bob);
  expect(localStorage.getItem(`${KEY}:${bob}`)).toBe('{}');
});

test('the active account is read once, and listeners are notified only of changes', async () => {
  localStorage.setItem('ostrel:active-pubkey', alice);
  const { getActivePubkey, getBootActivePubkey, setActivePubkey, subscribeActivePubkey } =
    await import('./active-account.ts');
  const heard = vi.fn<() => void>();
  const release = subscribeActivePubkey(heard);
  setActivePubkey(alice);
  expect(heard).not.toHaveBeenCalled();
  setActivePubkey(bob);
  localStorage.setItem('ostrel:active-pubkey', alice); // another tab
  expect([getActivePubkey(), getBootActivePubkey()]).toEqual([bob, alice]);
  setActivePubkey(null);
  expect(localStorage.getItem('ostrel:active-pubkey')).toBeNull();
  release();
  setActivePubkey(bob);
  expect(heard).toHaveBeenCalledTimes(2);
});

test('getBootActivePubkey does not change after a sign-in', async () => {
  const { getBootActivePubkey, setActivePubkey } = await import('./active-account.ts');
  setActivePubkey(alice);
  expect(getBootActivePubkey()).toBeNull();
});
