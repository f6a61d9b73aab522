import '#src/styles/styles.css';
import { expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { writeLocal } from '#src/core/local-storage.ts';
import { ACTIVE_PUBKEY_KEY } from '#src/core/names/storage-keys.ts';
import { runBackHandlers } from '#src/shell/gestures/back-stack.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from './dialog.tsx';

const leavePage = () => (window.dispatchEvent(new Event('beforeunload', { cancelable: true })) ? 'leaves' : 'asks');

test('a dialog with typed text is closed only by its button, not by Escape, Back or an outside click', async () => {
  await render(
    <AppProvider storageKey="dialog-test">
      <Dialog>
        <DialogTrigger>Open</DialogTrigger>
        <DialogContent keepsTyped aria-describedby={undefined}>
          <DialogTitle>Event</DialogTitle>
          <input aria-label="Name" />
        </DialogContent>
      </Dialog>
    </AppProvider>,
  );
  const dialog = page.getByRole('dialog');
  const open = async () => {
    await page.getByRole('button', { name: 'Open' }).click();
    await expect.element(dialog).toBeVisible();
  };
  await open();
  await userEvent.keyboard('{Escape}');
  await expect.element(dialog).not.toBeInTheDocument();

  await open();
  await page.getByRole('textbox', { name: 'Name' }).fill('Picnic');
  await userEvent.keyboard('{Escape}');
  expect(runBackHandlers()).toBe(true);
  document.elementFromPoint(1, 1)?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await new Promise((done) => setTimeout(done, 300));
  await expect.element(dialog).toBeVisible();
  expect(leavePage()).toBe('asks');
  const signer = document.body.appendChild(document.createElement('a'));
  onTestFinished(() => signer.remove());
  Object.assign(signer, { href: 'nostrsigner:', onclick: () => false }).click();
  expect(leavePage()).toBe('leaves');
  writeLocal(ACTIVE_PUBKEY_KEY, 'chosen in another tab');
  expect(leavePage()).toBe('leaves');
  writeLocal(ACTIVE_PUBKEY_KEY, null);
  expect(leavePage()).toBe('asks');
  await page.getByRole('button', { name: 'Close' }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(leavePage()).toBe('leaves');

  await open();
  runBackHandlers();
  await expect.element(dialog).not.toBeInTheDocument();
});
