// The page as a browser shows it while the app itself is still loading.
import { afterEach, expect, test } from 'vitest';
import page from '../../index.html?raw';
import { BUILTIN_THEME_COLORS } from '#src/shell/theme/builtin-colors.ts';
import { buildThemePalette, themeCssText, themeCssVarName, type PaletteToken } from '#src/shell/theme/palette.ts';
import { THEME_PRESETS } from '#src/shell/theme/presets.ts';
import { describeElement } from './describe-element.ts';
import type { LastScreen } from './picture-of-page.ts';

const ALICE = 'a'.repeat(64);
const BOB = 'b'.repeat(64);
const MINT = THEME_PRESETS.mint!.colors;
const LIGHT = { theme: 'light' };

let frame: HTMLIFrameElement;

interface Device {
  readonly stored?: Readonly<Record<string, unknown>>;
  /** A pattern of media queries that match. */
  readonly wishes?: string;
}

/**
 * Opens index.html with this content in local storage, either without the main script or with another one in its place.
 */
async function openPage({ stored = {}, wishes = 'none' }: Device = {}, mainScript = ''): Promise<Document> {
  localStorage.clear();
  for (const [key, value] of Object.entries(stored))
    localStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
  const answers = `<script>matchMedia = (query) => ({ matches: /${wishes}/.test(query) })</script>`;
  frame = document.createElement('iframe');
  frame.style.width = '600px';
  frame.srcdoc = page
    .replace('<script vite-ignore src="/env.js"></script>', answers)
    .replace(/<script type="module".*<\/script>/, mainScript);
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve));
  document.body.append(frame);
  await loaded;
  return frame.contentDocument!;
}
afterEach(() => {
  frame.remove();
  localStorage.clear();
});

const groundOf = ({ documentElement }: Document) => getComputedStyle(documentElement).backgroundColor;
const DARK_GROUND = 'rgb(10, 10, 10)';
const LIGHT_GROUND = 'rgb(250, 250, 250)';

test.each<[string, Device, string, string]>([
  ['an empty storage', {}, DARK_GROUND, 'dark'],
  ['the signed-out settings', { stored: { 'ostrel:app-config': LIGHT } }, LIGHT_GROUND, ''],
  [
    'the active account’s settings',
    {
      stored: {
        'ostrel:active-pubkey': ALICE,
        [`ostrel:app-config:${ALICE}`]: LIGHT,
        'ostrel:app-config': { theme: 'dark' },
      },
    },
    LIGHT_GROUND,
    '',
  ],
  [
    'the defaults if another account has claimed the signed-out settings',
    {
      stored: { 'ostrel:active-pubkey': ALICE, 'ostrel:app-config': LIGHT, 'ostrel:app-config:claimed-by': BOB },
    },
    DARK_GROUND,
    'dark',
  ],
  ['the light system setting', { stored: { 'ostrel:app-config': { theme: 'system' } } }, LIGHT_GROUND, ''],
  [
    'the dark system setting',
    { stored: { 'ostrel:app-config': { theme: 'system' } }, wishes: 'scheme: dark' },
    DARK_GROUND,
    'dark',
  ],
  [
    'a custom theme without colours',
    { stored: { 'ostrel:app-config': { theme: 'custom' } } },
    DARK_GROUND,
    'dark custom',
  ],
  [
    'a custom theme with invalid colours',
    {
      stored: {
        'ostrel:app-config': { theme: 'custom', customTheme: { colors: { ...MINT, text: '0 0% 0%}*{color:red' } } },
      },
    },
    DARK_GROUND,
    'dark custom',
  ],
  ['damaged settings', { stored: { 'ostrel:app-config': '{' } }, DARK_GROUND, 'dark'],
])('the first frame has the theme of %s', async (_, device, ground, classes) => {
  const document = await openPage(device);
  expect(groundOf(document)).toBe(ground);
  expect(document.documentElement.className).toBe(classes);
  expect(document.querySelector('meta[name="theme-color"]')?.getAttribute('content')?.replaceAll(',', ', ')).toBe(
    ground,
  );
});

test.each(Object.entries(THEME_PRESETS))(
  'the first frame has the same palette as the app: %s',
  async (_, { colors }) => {
    const document = await openPage({ stored: { 'ostrel:app-config': { theme: 'custom', customTheme: { colors } } } });
    const style = getComputedStyle(document.documentElement);
    const palette = buildThemePalette(colors);
    const shown = Object.keys(palette).map((token) => [
      token,
      style.getPropertyValue(themeCssVarName(token as PaletteToken)),
    ]);
    expect(Object.fromEntries(shown)).toEqual(palette);
  },
);

test.each(['dark', 'light'] as const)(
  'the first frame already has the CSS that the app generates for the %s theme',
  async (theme) => {
    const document = await openPage({ stored: { 'ostrel:app-config': { theme } } });
    const text = themeCssText(buildThemePalette(BUILTIN_THEME_COLORS[theme]));
    expect(document.getElementById('theme-vars')?.textContent).toBe(text);
  },
);

test.each<[string, Device, boolean, boolean, boolean]>([
  ['nobody', {}, false, false, false],
  ['the system', { wishes: 'reduced-motion' }, true, true, true],
  [
    'the system and partly overridden by the user',
    { wishes: 'reduced-motion', stored: { 'ostrel:reduce-motion': '0', 'ostrel:reduce-blur': '0' } },
    true,
    false,
    true,
  ],
  [
    'the user',
    { stored: { 'ostrel:reduce-effects': '1', 'ostrel:reduce-motion': '0', 'ostrel:hide-flair': '0' } },
    false,
    true,
    false,
  ],
])('the first frame has reduced effects as requested by %s', async (_, device, ...reduced) => {
  const { documentElement: root } = await openPage(device);
  const attributes = ['data-reduce-motion', 'data-reduce-blur', 'data-hide-flair'];
  expect(attributes.map((name) => root.hasAttribute(name))).toEqual(reduced);
});

test.each([
  ['150', '1.5'],
  ['abc', ''],
  ['0', ''],
])('the first frame applies a stored font scale only if it is valid: %s', async (percent, scale) => {
  const { documentElement } = await openPage({ stored: { 'ostrel:font-scale': percent } });
  expect(documentElement.style.getPropertyValue('--font-scale')).toBe(scale);
});

test.each([
  ['no login list', {}, false],
  ['an empty login list', { 'ostrel:login': '[]' }, false],
  ['a stored login', { 'ostrel:login': [{}] }, true],
  ['a login stored by an earlier build', { 'sarvik:login': [{}] }, true],
])('the splash shows the logo only if a user is signed in: %s', async (_, stored, visible) => {
  const document = await openPage({ stored });
  expect(document.querySelector('[role="status"]')?.textContent?.trim()).toBe('OSTREL');
  expect(document.querySelector('#boot-mark svg')!.getBoundingClientRect().width > 0).toBe(visible);
});

test('an app whose files are missing reloads once, then the splash shows an error', async () => {
  sessionStorage.clear();
  await openPage({}, '<script type="module" src="/gone.js"></script>');
  await expect.poll(() => frame.contentDocument?.querySelector('[role="alert"]')?.textContent).toContain('not start');
  expect(sessionStorage.getItem('ostrel:chunk-reloaded')).toBe('1');
  expect(frame.contentDocument?.querySelector('button')?.textContent).toBe('Reload');
  sessionStorage.clear();
});

test('storage keys of earlier builds are renamed, and newer values are kept', async () => {
  await openPage({
    stored: {
      'sarvik:login': 'old',
      'ostrel:login': 'new',
      'sarvik:app-config': LIGHT,
      'sarvik-bot-recents:x': 'bots',
      'sarvik-other': 'stays',
    },
  });
  expect(Object.fromEntries(Object.entries(localStorage))).toEqual({
    'ostrel:login': 'new',
    'ostrel:app-config': JSON.stringify(LIGHT),
    'ostrel-bot-recents:x': 'bots',
    'sarvik-other': 'stays',
  });
});

test('an installed app gets the class "standalone"', async () => {
  const { documentElement } = await openPage({ wishes: 'standalone' });
  expect(documentElement.classList.contains('standalone')).toBe(true);
});

const KEPT: LastScreen = {
  build: '',
  pubkey: ALICE,
  untilMs: 9e15,
  paths: ['srcdoc'],
  width: 600,
  styles: [],
  page: [
    {
      tag: 'p',
      attributes: { class: 'kept' },
      children: ['See you ', { tag: 'b', attributes: {}, children: ['there'] }],
    },
  ],
};
const SIGNED_IN = { 'ostrel:login': [{}], 'ostrel:active-pubkey': ALICE };

test.each<[string, Device['stored'], string | undefined]>([
  ['is shown until the app renders', { ...SIGNED_IN, 'ostrel:last-screen': KEPT }, 'See you there'],
  [
    'is not shown to another account',
    { ...SIGNED_IN, 'ostrel:active-pubkey': BOB, 'ostrel:last-screen': KEPT },
    undefined,
  ],
  ['is not shown after a logout', { ...SIGNED_IN, 'ostrel:login': [], 'ostrel:last-screen': KEPT }, undefined],
  ['is not shown at another window width', { ...SIGNED_IN, 'ostrel:last-screen': { ...KEPT, width: 500 } }, undefined],
  ['is not shown by another build', { ...SIGNED_IN, 'ostrel:last-screen': { ...KEPT, build: 'older' } }, undefined],
  ['is not shown after it has expired', { ...SIGNED_IN, 'ostrel:last-screen': { ...KEPT, untilMs: 1 } }, undefined],
  ['is not shown at another address', { ...SIGNED_IN, 'ostrel:last-screen': { ...KEPT, paths: ['/'] } }, undefined],
  ['is not shown if it is damaged', { ...SIGNED_IN, 'ostrel:last-screen': '{' }, undefined],
])('the saved last screen %s', async (_, stored, text) => {
  const document = await openPage({ stored });
  await (document.defaultView as { lastScreen?: Promise<void> } | null)?.lastScreen;
  expect(document.getElementById('last-screen')?.textContent).toBe(text);
});

test('describeElement omits form fields, button labels, scripts, and content outside the window or gone after a reload', () => {
  document.body.innerHTML = `<main class="page"><p>above</p><hr style="height: 3000px"><button aria-label="Send" onclick="x()">Go</button>
    <textarea placeholder="Message"></textarea><script>1</script><p data-until-reload>recording</p><p>end</p></main>`;
  const main = document.querySelector('main')!;
  window.scrollTo(0, 3_000);
  const picture = JSON.stringify(describeElement(main));
  document.body.replaceChildren();
  expect(picture).toContain('"Go"');
  expect(picture).toContain('"Message"');
  expect(picture).not.toMatch(/above|textarea|Send|onclick|script|recording/);
});
