import { expect, onTestFinished, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { setFontScale } from '../theme/font-scale.ts';
import { useIsDesktop } from './use-media-query.ts';

const Layout = () => <p>{useIsDesktop() ? 'Lists beside the conversation' : 'One at a time'}</p>;

test('useIsDesktop returns false as soon as the text grows too large for the window', async () => {
  onTestFinished(() => setFontScale(100));
  await page.viewport(1000, 700);
  await render(<Layout />);
  await expect.element(page.getByText('Lists beside the conversation')).toBeVisible();
  setFontScale(150);
  await expect.element(page.getByText('One at a time')).toBeVisible();
  await page.viewport(1400, 700);
  await expect.element(page.getByText('Lists beside the conversation')).toBeVisible();
});
