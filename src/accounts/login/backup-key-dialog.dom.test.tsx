import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { presentToasts } from '#src/shell/ui/toasts/toast.ts';
import { BackupKeyDialog } from './backup-key-dialog.tsx';
import { readKeyBackupRemindAt, setKeyBackupPending } from './key-backup-reminder.ts';
import { registerSecretKeySaver, type SaveSecretKey } from './key-backup.ts';

const onOpenChange = vi.fn<(open: boolean) => void>();
const saveSecretKey = vi.fn<SaveSecretKey>();
const toasts: unknown[] = [];
const pubkey = 'a'.repeat(64);

let root: Root;
let release = () => {};
const open = (onLogout?: () => void) =>
  act(async () => {
    root.render(<BackupKeyDialog open onOpenChange={onOpenChange} nsec="nsec1" pubkey={pubkey} onLogout={onLogout} />);
  });
const button = (name: string) =>
  [...document.querySelectorAll('button')].find(
    (item) => (item.getAttribute('aria-label') ?? item.textContent) === name,
  );
const press = (name: string) => act(async () => button(name)?.click());

beforeEach(() => {
  root = createRoot(document.createElement('div'));
  release = registerSecretKeySaver(saveSecretKey);
  setKeyBackupPending(pubkey, 0);
  presentToasts({ show: ({ title }) => toasts.push(title), dismiss: () => {} });
});
afterEach(() => {
  act(() => root.unmount());
  release();
  vi.clearAllMocks();
  toasts.length = 0;
});

test('saving the key closes the dialog and ends the reminders; a cancelled or failed save does not', async () => {
  await open();
  saveSecretKey.mockResolvedValueOnce({ status: 'cancelled' });
  await press('Save key');
  expect([toasts, onOpenChange.mock.calls]).toEqual([[], []]);
  saveSecretKey.mockResolvedValueOnce({ status: 'failed' });
  await press('Save key');
  expect([toasts, onOpenChange.mock.calls]).toEqual([["Couldn't save your key"], []]);
  expect(readKeyBackupRemindAt(pubkey)).not.toBeNull();
  saveSecretKey.mockResolvedValueOnce({ status: 'saved', location: 'Downloads' });
  await press('Save key');
  expect(readKeyBackupRemindAt(pubkey)).toBeNull();
  expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(false);
});

test('the reminder of a key that was created while the clock was a year ahead is due immediately', () => {
  setKeyBackupPending(pubkey, Date.now() + 31_536_000_000);
  expect(readKeyBackupRemindAt(pubkey)).toBe(0);
});

test('copying the key before a logout removes the warning', async () => {
  vi.stubGlobal('navigator', { clipboard: { writeText: async () => {} } });
  const onLogout = vi.fn<() => void>();
  await open(onLogout);
  expect(button('Log out anyway')).toBeDefined();
  expect(document.querySelector('input')?.type).toBe('password');
  await press('Show key');
  await press('Copy key');
  expect(onOpenChange).not.toHaveBeenCalled();
  expect(document.querySelector('[role=dialog]')?.textContent).not.toMatch(/before logging out|isn't backed up/i);
  await press('Log out');
  expect(onLogout).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});
