import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';

const pubkey = 'ab'.repeat(32) as Pubkey;

test('markNotificationSettingsReady updates the hook, and is remembered per account after a reload', async () => {
  const settings = await import('./notification-settings-ready.ts');
  const shown: boolean[] = [];
  function Screen() {
    shown.push(settings.useNotificationSettingsReady(pubkey));
    return null;
  }
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Screen />));
  await act(async () => settings.markNotificationSettingsReady(pubkey));
  expect(shown).toEqual([false, true]);
  await act(async () => root.unmount());

  vi.resetModules();
  const later = await import('./notification-settings-ready.ts');
  expect(later.isNotificationSettingsReady(pubkey)).toBe(true);
  expect(later.isNotificationSettingsReady('cd'.repeat(32) as Pubkey)).toBe(false);
});
