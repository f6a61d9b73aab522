import { expect, test } from 'vitest';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import {
  buildActiveTheme,
  buildThemeDefinition,
  customThemeFrom,
  parseThemeEvent,
  sourceForTaker,
  THEME_DEFINITION_KIND,
} from './theme-event.ts';

const [ana, ben] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];
const COLORS = [
  ['c', '#13151b', 'background'],
  ['c', 'ABC', 'text'],
  ['c', '#aabbcc', 'primary'],
];
const read = (...tags: string[][]) =>
  parseThemeEvent({ kind: THEME_DEFINITION_KIND, pubkey: ana, tags: [...COLORS, ...tags] });

test('parseThemeEvent returns the theme from which an event was built', () => {
  const theme: CustomTheme = {
    title: 'Harbour lights',
    colors: { background: '225 17.4% 9%', text: '0 0% 100%', primary: '0 100% 50%' },
    font: { family: 'My font', url: 'https://media.example/font.woff2' },
    titleFont: { family: 'Lora' },
    background: { url: 'https://media.example/sea.png', mode: 'tile', mimeType: 'image/png', dimensions: '8x8' },
    source: { pubkey: ben, identifier: 'night:sky' },
  };
  const event = buildThemeDefinition({ ...theme, description: 'At night' });
  expect(event.tags).toEqual([
    ['d', expect.stringMatching(/^harbour-lights-[0-9a-z]{6}$/)],
    ['title', 'Harbour lights'],
    ['c', '#13151b', 'background'],
    ['c', '#ffffff', 'text'],
    ['c', '#ff0000', 'primary'],
    ['f', 'My font', 'https://media.example/font.woff2', 'body'],
    ['f', 'Lora', '', 'title'],
    ['bg', 'url https://media.example/sea.png', 'mode tile', 'm image/png', 'dim 8x8'],
    ['alt', 'Custom theme: Harbour lights'],
    ['t', 'theme'],
    ['a', `36767:${ben}:night:sky`],
    ['p', ben],
    ['description', 'At night'],
  ]);
  const parsed = parseThemeEvent({ ...event, pubkey: ana });
  expect(parsed && customThemeFrom(parsed)).toEqual(theme);
  const worn = parseThemeEvent({ ...buildActiveTheme(theme), pubkey: ana });
  expect(worn && customThemeFrom(worn)).toEqual(theme);
  expect(parseThemeEvent({ ...buildActiveTheme(undefined), pubkey: ana })).toBeUndefined();
  expect(buildThemeDefinition(theme, 'kept').tags[0]).toEqual(['d', 'kept']);
});

test.each([
  [
    'the later of two background colours',
    [['c', '#fff', 'background']],
    { colors: { background: '0 0% 100%', text: '210 25% 73.3%', primary: '210 25% 73.3%' } },
  ],
  [
    'the identifier as the title if that is empty',
    [
      ['title', ''],
      ['d', 'neon'],
    ],
    { identifier: 'neon', title: 'neon' },
  ],
  [
    'a font without its unsafe URL',
    [
      ['f', 'Mine', 'javascript:x'],
      ['f', 'Other'],
    ],
    { font: { family: 'Mine' } },
  ],
  [
    'a background without an unknown mode',
    [['bg', 'url https://a.example/', 'mode stretch']],
    { background: { url: 'https://a.example/' } },
  ],
  ['no background without an image', [['bg', 'mode tile']], {}],
  [
    'the author of the original theme',
    [
      ['a', `30030:${ben}:x`],
      ['p', ben],
    ],
    { source: { pubkey: ben } },
  ],
  ['no source if that is the theme’s own author', [['p', ana]], {}],
])('parseThemeEvent returns %s', (_, tags, expected) => expect(read(...tags)).toEqual({ ...read(), ...expected }));

test('a saved copy names the theme’s author as its source, whatever the theme itself claims', () => {
  const event = { kind: THEME_DEFINITION_KIND, pubkey: ana, tags: [...COLORS, ['d', 'trap'], ['p', ben]] };
  const theme = parseThemeEvent(event)!;
  const saved = buildThemeDefinition(customThemeFrom(theme, sourceForTaker(event, theme, ben)));
  expect(parseThemeEvent({ ...saved, pubkey: ben })?.source).toEqual({ pubkey: ana, identifier: 'trap' });
});

test('parseThemeEvent returns undefined without three valid colours', () => {
  expect(read(['c', '#abcd', 'text'])).toBeUndefined();
  expect(parseThemeEvent({ kind: THEME_DEFINITION_KIND, pubkey: ana, tags: COLORS.slice(1) })).toBeUndefined();
});
