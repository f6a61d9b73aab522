import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AppMessage } from './app-message.tsx';
import type { MessageCatalog } from './catalogs.ts';
import { currentLocale, translate } from './translate.ts';

const load = vi.hoisted(() => vi.fn<(language: string) => Promise<MessageCatalog>>());
vi.mock('./catalog-files.ts', () => ({
  catalogAddresses: (language: string) => (['de', 'fr', 'ru'].includes(language) ? [language] : []),
  fetchTexts: load,
}));

const MEMBERS = { id: 'test.members', defaultMessage: '{count, plural, one {# member} other {# members}}' };
const RUSSIAN = { 'test.members': '{count, plural, one {# участник} few {# участника} other {# участников}}' };

let root: Root;
let host: HTMLElement;
const pending = new Map<string, { arrive(messages: MessageCatalog): void; fail(reason: Error): void }>();

beforeEach(() => {
  vi.resetModules();
  localStorage.clear();
  pending.clear();
  load
    .mockReset()
    .mockImplementation((language) => new Promise((arrive, fail) => pending.set(language, { arrive, fail })));
  host = document.createElement('div');
  root = createRoot(host);
});
afterEach(() => act(() => root.unmount()));

/** Simulates a new start of the app: the choice is read from storage and no catalog is loaded. */
async function start(storedLocale: string | null) {
  if (storedLocale) localStorage.setItem('ostrel:locale', storedLocale);
  const { LocaleProvider } = await import('./locale-provider.tsx');
  const { AppMessage: Message } = await import('./app-message.tsx');
  const { setStoredLocale } = await import('./locale-choice.ts');
  const texts = await import('./translate.ts');
  act(() =>
    root.render(
      <LocaleProvider>
        <Message {...MEMBERS} values={{ count: 3 }} />
      </LocaleProvider>,
    ),
  );
  return { choose: (code: string | null) => act(async () => setStoredLocale(code)), texts };
}
const arrive = (code: string, messages: MessageCatalog) =>
  act(async () => {
    pending.get(code)?.arrive(messages);
    await vi.dynamicImportSettled();
  });
const fail = (code: string) => act(async () => pending.get(code)?.fail(new Error('offline')));

test('the previous language stays until the new catalog has loaded, in components and in translate', async () => {
  const { choose, texts } = await start('en');
  expect(host.textContent).toBe('3 members');
  await choose('ru');
  expect(host.textContent).toBe('3 members');
  await arrive('ru', RUSSIAN);
  expect(host.textContent).toBe('3 участника');
  expect(document.documentElement.lang).toBe('ru');
  expect(texts.translate(MEMBERS, { count: 1 })).toBe('1 участник');
  await choose('en');
  expect(host.textContent).toBe('3 members');
  await choose('ru');
  expect(host.textContent).toBe('3 участника');
  expect(load).toHaveBeenCalledOnce();
});

test('a catalog that loads after another language was chosen is not shown', async () => {
  const { choose } = await start('en');
  await choose('ru');
  await choose('de');
  await arrive('ru', RUSSIAN);
  expect(host.textContent).toBe('3 members');
  await arrive('de', { 'test.members': '{count} Mitglieder' });
  expect(host.textContent).toBe('3 Mitglieder');
});

test('if a catalog fails to load, the previous language stays until the device is back online', async () => {
  const { choose } = await start('en');
  await choose('ru');
  await arrive('ru', RUSSIAN);
  await choose('de');
  await fail('de');
  expect(host.textContent).toBe('3 участника');
  expect(document.documentElement.lang).toBe('ru');

  await act(async () => void window.dispatchEvent(new Event('online')));
  await arrive('de', { 'test.members': '{count} Mitglieder' });
  expect(host.textContent).toBe('3 Mitglieder');
});

test('texts are English until the catalog of the stored language has loaded', async () => {
  await start('de');
  expect(host.textContent).toBe('3 members');
  await arrive('de', { 'test.members': '{count} Mitglieder' });
  expect(host.textContent).toBe('3 Mitglieder');
});

test('an invalid choice falls back to the browser’s language, and untranslated texts stay English', async () => {
  const languages = vi.spyOn(navigator, 'languages', 'get').mockReturnValue(['en-GB']);
  await start('klingon');
  expect(host.textContent).toBe('3 members');
  languages.mockReturnValue(['fr-CA']);
  await act(async () => void window.dispatchEvent(new Event('languagechange')));
  await arrive('fr', {});
  expect(host.textContent).toBe('3 members');
  expect(document.documentElement.lang).toBe('fr');
  languages.mockRestore();
});

test('translate and AppMessage work in English without a provider', () => {
  expect([translate(MEMBERS, { count: 2 }), currentLocale()]).toEqual(['2 members', 'en']);
  const bold = { id: 'test.bold', defaultMessage: 'Delete <b>{name}</b>?' };
  act(() => root.render(<AppMessage {...bold} values={{ name: 'it', b: (parts) => <strong>{parts}</strong> }} />));
  expect(host.innerHTML).toBe('Delete <strong>it</strong>?');
});
