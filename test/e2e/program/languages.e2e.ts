// Changing the program's language.
import { expect, test } from 'vitest';
import { openMemberPages } from '../support/member-pages.ts';
import { chooseFromAccountMenu } from '../support/steps.ts';

/**
 * Switches a signed-in member's settings to German online and to Russian through a failed
 * download, and checks after each choice which language the page shows.
 */
const { arrive } = openMemberPages();

test('a language applies immediately; one that fails to load applies once the device is back online', async () => {
  const page = await arrive('yuki');
  let loads = 0;
  // Counts from here on, so 0 at the end means that both languages were applied without loading
  // the document again.
  page.on('domcontentloaded', () => loads++);
  const heading = (name: string) => page.getByRole('heading', { name, exact: true }).waitFor();
  const choose = async (label: string, language: string) => {
    await page.getByRole('combobox', { name: label }).click();
    await page.getByRole('option', { name: language }).click();
  };
  // The times in the conversation, which stays below the settings.
  const englishTimes = page.locator('time', { hasText: /\d [AP]M$/ });
  await englishTimes.first().waitFor();

  await chooseFromAccountMenu(page, 'Yuki Mori', 'Settings');
  await page.getByRole('button', { name: 'Appearance' }).click();
  await choose('Language', 'Deutsch');
  await heading('Darstellung');
  expect(await englishTimes.count()).toBe(0);

  await page.context().setOffline(true);
  // Has to listen before the choice is made, because the request can fail before a later listener
  // exists.
  const failed = page.waitForEvent('requestfailed', (request) => request.url().includes('texts-ru'));
  await choose('Sprache', 'Русский');
  await failed;
  // The heading must still be German: a failed download leaves the earlier language in place until
  // the network returns.
  await heading('Darstellung');
  await page.context().setOffline(false);
  await heading('Оформление');
  expect(await page.locator('html').getAttribute('lang')).toBe('ru');
  expect(loads).toBe(0);
});
