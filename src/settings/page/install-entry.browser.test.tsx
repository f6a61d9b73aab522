import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../../public/boot/standalone.js';
import { InstallEntry } from './install-entry.tsx';

const offer = (outcome: string) =>
  Object.assign(new Event('beforeinstallprompt', { cancelable: true }), {
    prompt: vi.fn<() => Promise<void>>(async () => {}),
    userChoice: Promise.resolve({ outcome }),
  });

test('an install prompt that fired before the settings opened can be used once', async () => {
  const install = page.getByRole('button', { name: 'Install OSTREL' });
  const first = offer('dismissed');
  window.dispatchEvent(first);
  expect(first.defaultPrevented).toBe(true);
  await render(<InstallEntry compact />);
  await install.click();
  await expect.element(install).not.toBeInTheDocument();
  expect(first.prompt).toHaveBeenCalledOnce();
  window.dispatchEvent(offer('accepted'));
  await expect.element(install).toBeVisible();
  window.dispatchEvent(new Event('appinstalled'));
  await expect.element(install).not.toBeInTheDocument();
});
