import { expect, test } from 'vitest';
import { cleanImportedRulesText, normalizeRulesTexts, readCommunityRules, sameRulesTexts } from './community-rules.ts';

test.each([
  ['Run </ask me:12345>, not </ask me:1234>', 'Run /ask me, not </ask me:1234>'],
  ['<:wave:12345> <a:party_1:123456>', ':wave: :party_1:'],
  ['Since <t:0:R>, <t:-86400> and <t:9999999999999>.', 'Since 1970-01-01, 1969-12-31 and .'],
  ['Ask <@!12345> in \t<#12345> or <id:guide> today', 'Ask in or today'],
])('cleanImportedRulesText removes the markup of other chats from "%s"', (text, expected) => {
  expect(cleanImportedRulesText(text)).toBe(expected);
});

test('readCommunityRules drops invalid languages, and sameRulesTexts compares cleaned texts', () => {
  const rules = { en: ' Be kind ', EN: 'no', eng: 'no', 'pt-BR': 'Gentileza', de: ' ' };
  expect(readCommunityRules({ custom: { 'ostrel.rules': rules } })).toEqual({ en: ' Be kind ', 'pt-BR': 'Gentileza' });
  expect(readCommunityRules({ custom: 'x' })).toBeUndefined();
  expect(normalizeRulesTexts({ en: '<#12345>' })).toBeUndefined();
  expect(sameRulesTexts({ en: ' Be kind <@12345>', de: '' }, { en: 'Be kind' })).toBe(true);
  expect(sameRulesTexts({ en: 'Be kind' }, undefined)).toBe(false);
});
