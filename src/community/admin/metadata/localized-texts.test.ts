import { expect, test } from 'vitest';
import { localizedLanguages, parseLocalizedTexts, pickLocalizedText, trimLocalizedTexts } from './localized-texts.ts';

test.each([
  ['valid language codes with a text', { en: 'a', EN: 'b', deu: 'c', 'zh-Hant': 'd', fr: ' ' }, { en: 'a', deu: 'c' }],
  ['texts within the size limit', { en: 'é'.repeat(513), de: 'é'.repeat(512) }, { de: 'é'.repeat(512) }],
  ['nothing if no text is valid', { en: 5 }, undefined],
  ['nothing of an array', ['en'], undefined],
])('parseLocalizedTexts keeps %s', (_, value, texts) => expect(parseLocalizedTexts(value)).toEqual(texts));

test.each([
  ['pt-BR', { en: 'Quay', pt: 'Cais' }, 'Cais'],
  ['de', { pt: 'Cais', en: 'Quay' }, 'Quay'],
  ['de', { fr: 'Quai' }, 'Quai'],
  ['de', undefined, ''],
])('pickLocalizedText for the locale %s from %j', (locale, texts, text) =>
  expect(pickLocalizedText(texts, locale)).toBe(text),
);

test('localizedLanguages starts with the user’s language; trimLocalizedTexts drops empty texts', () => {
  expect(localizedLanguages([{ fr: 'a' }, undefined, { en: 'b', fr: 'c' }], 'de-AT')).toEqual(['de', 'fr', 'en']);
  expect(trimLocalizedTexts({ en: ' a ', de: ' ' })).toEqual({ en: 'a' });
  expect(trimLocalizedTexts({ de: ' ' })).toBeUndefined();
});
