import { expect, test } from 'vitest';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import { finishDraft } from './finish-draft.ts';
import { fontFamilyFromFileName } from './font-file-name.ts';

test('finishDraft keeps the source of a copied theme only while its design is unchanged', () => {
  const copied: CustomTheme = {
    title: 'Night',
    colors: { background: '0 0% 4%', text: '0 0% 94%', primary: '0 0% 90%' },
    font: { family: 'Theirs', url: 'https://media.example/theirs.woff2' },
    source: { pubkey: 'a'.repeat(64) },
  };
  const draft = {
    title: ' Mine ',
    colors: copied.colors,
    font: copied.font,
    titleFont: undefined,
    background: undefined,
  };
  expect(finishDraft(draft, copied)).toEqual({ ...copied, title: 'Mine' });
  const colors = { ...copied.colors, primary: '0 100% 50%' };
  expect(finishDraft({ ...draft, colors }, copied)).toEqual({ title: 'Mine', colors });
});

test.each([
  ['Inter-Bold.woff2', 'Inter'],
  ['my_font_Regular.ttf', 'my font'],
  ['Inter-BoldItalic.TTF', 'Inter Bold'],
  ['Bold.otf', 'Bold'],
])('fontFamilyFromFileName for %s returns %s', (file, family) => expect(fontFamilyFromFileName(file)).toBe(family));
