import { afterEach, expect, test, vi } from 'vitest';

afterEach(() => localStorage.clear());

test.each([
  [null, 100],
  ['abc', 100],
  ['0', 100],
  ['250', 200],
  ['85', 85],
])('getFontScale reads the stored value %s', async (stored, scale) => {
  vi.resetModules();
  if (stored) localStorage.setItem('ostrel:font-scale', stored);
  const { getFontScale } = await import('./font-scale.ts');
  expect(getFontScale()).toBe(scale);
});

test('setFontScale limits the scale, and removes the default one from storage and styles', async () => {
  vi.resetModules();
  const { setFontScale, subscribeFontScale } = await import('./font-scale.ts');
  const listener = vi.fn<() => void>();
  subscribeFontScale(listener);
  const { style } = document.documentElement;
  setFontScale(79.4);
  setFontScale(80);
  expect([localStorage.getItem('ostrel:font-scale'), style.getPropertyValue('--font-scale')]).toEqual(['80', '0.8']);
  setFontScale(100);
  expect([localStorage.getItem('ostrel:font-scale'), style.getPropertyValue('--font-scale')]).toEqual([null, '']);
  expect(listener).toHaveBeenCalledTimes(2);
});
