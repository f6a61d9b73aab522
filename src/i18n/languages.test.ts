import { expect, test } from 'vitest';
import { detectLanguage, localeWithRegion } from './languages.ts';

test.each([
  ['fr', ['fr-CA', 'en']],
  ['pt', ['PT-pt', 'en-GB']],
  ['en', ['zh-TW']],
  ['en', []],
])('detectLanguage returns %s for the preferences %j', (language, preferred) =>
  expect(detectLanguage(preferred)).toBe(language),
);

test.each([
  ['pt', ['pt-BR'], 'pt-BR'],
  ['de', ['en-GB'], 'de-GB'],
  ['de', ['en-GB', 'de'], 'de'],
  ['en', ['ko-KR'], 'en-KR'],
  ['fr', ['', 'not a locale', 'en-US'], 'fr-US'],
  ['ja', [], 'ja'],
])('localeWithRegion for %s with the preferences %j returns %s', (language, preferred, locale) =>
  expect(localeWithRegion(language, preferred)).toBe(locale),
);
