import { expect, test } from 'vitest';
import { localizedLanguages, parseLocalizedTexts, pickLocalizedText, trimLocalizedTexts } from './localized-texts.ts';

test.each([
  ['language codes with a text', { en: 'a', EN: 'b', deu: 'c', 'zh-Hant': 'd', fr: ' ' }, { en: 'a', deu: 'c' }],
  ['texts that are short enough', { en: 'é'.repeat(513), de: 'é'.repeat(512) }, { de: 'é'.repeat(512) }],
  ['nothing without a text', { en: 5 }, undefined],
  ['no lists', ['en'], undefined],
])('stored texts are read: %s', (_, value, texts) => expect(parseLocalizedTexts(value)).toEqual(texts));

test.each([
  ['pt-BR', { en: 'Quay', pt: 'Cais' }, 'Cais'],
  ['de', { pt: 'Cais', en: 'Quay' }, 'Quay'],
  ['de', { fr: 'Quai' }, 'Quai'],
  ['de', undefined, ''],
])('a reader with %s gets a text of %j', (locale, texts, text) => expect(pickLocalizedText(texts, locale)).toBe(text));

test('an editor offers the own language first and stores no empty texts', () => {
  expect(localizedLanguages([{ fr: 'a' }, undefined, { en: 'b', fr: 'c' }], 'de-AT')).toEqual(['de', 'fr', 'en']);
  expect(trimLocalizedTexts({ en: ' a ', de: ' ' })).toEqual({ en: 'a' });
  expect(trimLocalizedTexts({ de: ' ' })).toBeUndefined();
});
