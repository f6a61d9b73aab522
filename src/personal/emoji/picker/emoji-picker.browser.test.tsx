import '#src/styles/styles.css';
import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { clearFrequentReactionsCache, getFrequentReactions } from '../../reactions/frequent-reactions.ts';
import type { CustomEmoji } from '../custom-emojis.ts';
import { EmojiPicker, type EmojiPickerProps, type EmojiSelection } from './emoji-picker.tsx';

const ADA = 'ad'.repeat(32);
const user = { pubkey: ADA } as SignedInUser;
const WAVE: CustomEmoji = { shortcode: 'wave', url: 'https://pictures.example/wave.png' };
const PURR: CustomEmoji = {
  shortcode: 'purr',
  url: 'https://pictures.example/purr.png',
  packCoord: `30030:${ADA}:cats`,
};

beforeEach(() => {
  localStorage.clear();
  clearFrequentReactionsCache();
});

/** `inside` returns the widget's shadow root, because the page's role locators can't find its elements. */
async function showPicker(props: Partial<EmojiPickerProps> = {}) {
  const onSelect = vi.fn<(selection: EmojiSelection) => void>();
  let change: (emojis: readonly CustomEmoji[]) => void = () => {};
  function Stage() {
    const [customEmojis, setCustomEmojis] = useState(props.customEmojis);
    change = setCustomEmojis;
    return <EmojiPicker onSelect={onSelect} {...props} customEmojis={customEmojis} />;
  }
  const screen = await render(
    <AppProvider storageKey="picker-test">
      <CurrentUserContext value={{ user, users: [user] }}>
        <div style={{ width: 330 }}>
          <Stage />
        </div>
      </CurrentUserContext>
    </AppProvider>,
  );
  const inside = () => screen.container.querySelector('em-emoji-picker')?.shadowRoot;
  const labels = (selector: string) =>
    [...(inside()?.querySelectorAll(selector) ?? [])].map((element) => element.getAttribute('aria-label'));
  const press = async (label: string) => {
    await vi.waitFor(() => expect(labels('.category button')).toContain(label));
    inside()?.querySelector<HTMLElement>(`.category button[aria-label="${label}"]`)?.click();
  };
  return { onSelect, change: (emojis: readonly CustomEmoji[]) => change(emojis), labels, press, inside };
}

test('a picked emoji comes first the next time', async () => {
  const { onSelect, press } = await showPicker();
  await press('😀');
  expect(onSelect).toHaveBeenCalledWith({ type: 'native', emoji: '😀' });
  expect(getFrequentReactions(ADA)).toMatchObject([{ key: '😀', pickerId: 'grinning', count: 1 }]);
  const { labels } = await showPicker();
  await vi.waitFor(() => expect(labels('.category button')[0]).toBe('😀'));
  expect(labels('.category:first-child .row:first-of-type button').length).toBeLessThanOrEqual(8);
});

test('custom emoji have a category for each source, and removed emoji disappear', async () => {
  const { onSelect, change, labels, press, inside } = await showPicker({
    customEmojis: [WAVE, PURR],
    countUsage: false,
  });
  await press(':wave:');
  expect(onSelect).toHaveBeenCalledWith({ type: 'custom', ...WAVE });
  expect(getFrequentReactions(ADA)).toEqual([]);
  const categories = [...(inside()?.querySelectorAll('.category .sticky') ?? [])].map((title) => title.textContent);
  expect(categories.slice(1, 3)).toEqual(['Custom', 'cats']);
  expect(categories).not.toContain('Symbols');

  change([PURR]);
  await vi.waitFor(() => {
    expect(labels('.category button')).toContain(':purr:');
    expect(labels('.category button')).not.toContain(':wave:');
  });
});

test('custom emoji images are fetched once, and SVGs are not shown', async () => {
  const picture = await paintPicture(24, 24);
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24"><path d="M0 0h9v9z"/></svg>';
  const headers = { 'content-type': 'image/svg+xml' };
  // The other tests' requests for their pictures may still be waiting for an answer.
  const [wave, purr] = [WAVE, PURR].map((emoji) => ({ ...emoji, url: emoji.url.replace('pictures', 'drawings') }));
  const fetched = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(async (url) => new Response(url === wave!.url ? picture : drawing, { headers }));
  const { inside } = await showPicker({ customEmojis: [wave!, purr!] });
  const sources = () =>
    [...(inside()?.querySelectorAll('.category img') ?? [])].map((image) => image.getAttribute('src'));
  await vi.waitFor(() => expect(sources()).toEqual([expect.stringMatching(/^blob:/), null]));
  const asked = fetched.mock.calls.filter(([url]) => url === wave!.url || url === purr!.url);
  expect(asked).toHaveLength(2);
  fetched.mockRestore();
});

test('Escape clears the search first, and only then reaches the surrounding page', async () => {
  const { inside } = await showPicker();
  await vi.waitFor(() => expect(inside()?.querySelector('input')).toBeTruthy());
  const search = inside()!.querySelector('input')!;
  const onKey = vi.fn<() => void>();
  document.addEventListener('keydown', ({ key, defaultPrevented }) => key === 'Escape' && !defaultPrevented && onKey());
  search.focus();
  await userEvent.keyboard('wave{Escape}');
  expect([search.value, onKey.mock.calls.length]).toEqual(['', 0]);
  await userEvent.keyboard('{Escape}');
  expect(onKey).toHaveBeenCalledOnce();
});

test('the "Emoji packs" button sends Escape to the surrounding page and opens the emoji settings', async () => {
  const happened: string[] = [];
  const settings = { open: false, section: '', close: () => {}, show: (pane = '') => happened.push(`shows ${pane}`) };
  document.addEventListener('keydown', ({ key }) => happened.push(key), { once: true });
  const screen = await render(
    <AppProvider storageKey="picker-test">
      <CurrentUserContext value={{ user, users: [user] }}>
        <SettingsOverlayContext value={settings}>
          <EmojiPicker onSelect={() => {}} customEmojis={[]} />
        </SettingsOverlayContext>
      </CurrentUserContext>
    </AppProvider>,
  );
  await screen.getByRole('button', { name: 'Emoji packs' }).click();
  expect(happened).toEqual(['Escape', 'shows emojis']);
});

test('the picker shows emoji in a very small viewport', async () => {
  await page.viewport(320, 180);
  const { inside, labels } = await showPicker({ customEmojis: [] });
  await vi.waitFor(() => expect(labels('.category button')).toContain('😀'));
  expect(inside()?.querySelector('.scroll')?.clientHeight).toBeGreaterThan(72);
  await page.viewport(900, 700);
});

test('picking an emoji makes no network request', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch');
  const { press } = await showPicker();
  await press('😀');
  expect(fetched).not.toHaveBeenCalled();
});
