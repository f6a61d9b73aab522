import { afterEach, expect, test, vi } from 'vitest';
import { clearFaviconBadge, setFaviconBadge } from './favicon-badge.ts';

const icons = () => [...document.querySelectorAll('link[rel*="icon"]')];
const LOGO =
  "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 1 1'><path d='M0 0h1v1H0z'/></svg>";

afterEach(() => {
  clearFaviconBadge();
  for (const link of icons()) link.remove();
});

test('setFaviconBadge replaces the page’s icons, and clearFaviconBadge restores them', async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  document.head.insertAdjacentHTML(
    'beforeend',
    `<link rel="icon" type="image/svg+xml" href="${LOGO}"><link rel="apple-touch-icon" href="/icon-192.png">`,
  );
  const own = icons();
  setFaviconBadge();
  clearFaviconBadge();
  expect(icons()).toEqual(own);
  expect(setFaviconBadge()).toBe(true);
  setFaviconBadge();
  await expect.poll(() => icons().map(({ id }) => id)).toEqual(['ostrel-favicon-badge']);
  clearFaviconBadge();
  expect(icons()).toEqual(own);
});
