import { expect, test } from 'vitest';
import { detectLanguage, localeWithRegion } from './languages.ts';

test.each([
  ['fr', ['fr-CA', 'en']],
  ['pt', ['PT-pt', 'en-GB']],
  ['en', ['zh-TW']],
  ['en', []],
])('detects %s from %j', (language, preferred) => expect(detectLanguage(preferred)).toBe(language));

test.each([
  ['pt', ['pt-BR'], 'pt-BR'],
  ['de', ['en-GB'], 'de-GB'],
  ['de', ['en-GB', 'de'], 'de'],
  ['en', ['ko-KR'], 'en-KR'],
  ['fr', ['', 'not a locale', 'en-US'], 'fr-US'],
  ['ja', [], 'ja'],
])('%s with the preferences %j formats as %s', (language, preferred, locale) =>
  expect(localeWithRegion(language, preferred)).toBe(locale),
);
