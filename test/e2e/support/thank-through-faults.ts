import type { Locator, Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import { numbersFrom } from '../../../src/wallet/payments/fast-clock.fixture.ts';

const MOMENT_MS = 3_000;
const PATIENCE = { timeout: 60_000, interval: 100 };

/** The newest match, because a retried test finds messages of earlier attempts. */
export const articleOf = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text }).last();

/** Opens the zap dialog of a message with this payment method. Retries, because new messages may move the button. */
export async function openZap(page: Page, text: string, method?: string) {
  const dialog = page.getByRole('dialog', { name: 'Zap' });
  const menu = dialog.getByRole('button', { name: 'Switch payment method' });
  const state = menu.or(dialog.getByText(/^(Not known yet|Bitcoin sent)$/)).first();
  await vi.waitFor(async () => {
    try {
      await articleOf(page, text).hover({ timeout: MOMENT_MS });
      await articleOf(page, text).getByRole('button', { name: 'Zap message' }).click({ timeout: MOMENT_MS });
    } catch (error) {
      // On a busy machine, the dialog may open after the click has timed out. It hides the message from `getByRole`.
      if (!(await dialog.isVisible())) throw error;
    }
  }, PATIENCE);
  await state.waitFor();
  if (!method || !(await menu.isVisible())) return dialog;
  await vi.waitFor(async () => {
    const item = page.getByRole('menuitem', { name: method });
    if (!(await item.isVisible())) {
      if ((await menu.textContent({ timeout: MOMENT_MS }))?.endsWith(method)) return;
      await menu.click({ timeout: MOMENT_MS });
    }
    await item.click({ timeout: MOMENT_MS });
  }, PATIENCE);
  return dialog;
}

/** Asks for the outcome of a payment, unless the app has found it out by itself meanwhile. */
export const checkAgain = (dialog: Locator) =>
  dialog.getByRole('button', { name: 'Check again' }).or(dialog.getByText('Bitcoin sent')).first().click();

interface FaultyPayments<Script> {
  readonly method: string;
  /** One for each payment. */
  readonly faults: readonly Script[];
  readonly script: (fault?: Script) => Promise<unknown>;
  readonly countPayments: () => Promise<number>;
  readonly say: (text: string) => Promise<void>;
}

/**
 * A user zaps several messages. Each time the wallet has a fault, and the page reloads at a random moment. The user
 * only sends again when the program offers it. Each message must be paid for exactly once.
 */
export async function thankThroughFaults<Script>(page: Page, payments: FaultyPayments<Script>): Promise<void> {
  const { countPayments, faults, method, say, script } = payments;
  const random = numbersFrom(faults.length);
  for (const [at, fault] of faults.entries()) {
    const text = `${method} ${at + 1} of ${faults.length}, ${Date.now()}`;
    await say(text);
    const before = await countPayments();
    const paidCount = async () => (await countPayments()) - before;
    const pill = articleOf(page, text).getByRole('button', { name: /· 1 zap$/ });
    await script(fault);
    await (await openZap(page, text, method)).getByRole('button', { name: /^Send \S*\d/ }).click();
    await page.waitForTimeout(random() * 3_000);
    await page.reload();
    await script();

    for (let isPaid = false; !isPaid;) {
      const dialog = await openZap(page, text, method);
      const send = dialog.getByRole('button', { name: /^Send \S*\d/ });
      await send
        .or(dialog.getByText(/^(Not known yet|Bitcoin sent)$/))
        .first()
        .waitFor();
      if (await dialog.getByText('Not known yet').isVisible()) {
        // A wallet without a record of a payment may still have made it. The same invoice can only be paid once.
        const again = dialog.getByRole('button', { name: 'Pay the same invoice' });
        const button = (await again.isVisible()) ? again : dialog.getByRole('button', { name: 'Check again' });
        // The button disappears if the app finds out the outcome by itself first. The next round handles that.
        await button.click({ timeout: MOMENT_MS }).catch(() => {});
        await page.waitForTimeout(1_000);
      } else if (await send.isVisible()) {
        // The message shows the payment by now, or will soon.
        isPaid = (await paidCount()) > 0;
        if (!isPaid) await send.click();
        await page.waitForTimeout(1_000);
      } else isPaid = true;
      await page.keyboard.press('Escape');
      await dialog.waitFor({ state: 'detached' });
    }
    await pill.waitFor();
    expect(await paidCount(), `${text}: ${JSON.stringify(fault)}`).toBe(1);
  }
}
