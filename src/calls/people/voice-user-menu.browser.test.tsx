import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { userVolume } from '#src/core/voice-preferences.ts';
import { JONAH, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { VoiceUserActionsButton, VoiceUserContextMenu } from './voice-user-menu.tsx';

const jonah = { pubkey: JONAH, displayName: 'Jonah' };
const dialog = page.getByRole('dialog', { name: 'Actions for Jonah' });

test('the menu of a user in a call opens by keyboard and right click, and sets the volume', async () => {
  await renderMessages(
    <VoiceUserContextMenu {...jonah}>
      <div>
        Speaking
        <VoiceUserActionsButton {...jonah} />
      </div>
    </VoiceUserContextMenu>,
  );
  const button = page.getByRole('button', { name: 'Actions for Jonah' });
  button.element().focus();
  await userEvent.keyboard('{Enter}');
  const slider = dialog.getByRole('slider', { name: 'Volume for Jonah' });
  await expect.element(slider).toBeVisible();
  slider.element().focus();
  await userEvent.keyboard('{ArrowRight}');
  expect(userVolume(JONAH)).toBeCloseTo(1.05);
  await userEvent.keyboard('{Escape}');
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(button).toHaveFocus();

  await page.viewport(320, 640);
  await page.getByText('Speaking').click({ button: 'right', position: { x: 60, y: 5 } });
  await expect.poll(() => dialog.element().getBoundingClientRect().right).toBeLessThanOrEqual(320);
  await dialog.getByRole('switch', { name: 'Mute' }).click();
  expect(userVolume(JONAH)).toBe(0);
  const report = dialog.getByRole('group', { name: 'Moderation' }).getByRole('button', { name: 'Report person' });
  await report.click();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(page.getByRole('dialog')).toBeVisible();
});
