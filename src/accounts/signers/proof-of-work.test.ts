import { generateSecretKey, getEventHash, getPublicKey } from 'nostr-tools/pure';
import { afterEach, expect, test } from 'vitest';
import { parsePowDifficulty, setPowDifficultyOverride } from './pow-difficulty.ts';
import { finalizeWithPow, minePow, powPrepare } from './proof-of-work.ts';
import { isProperlySigned } from './signed-copy.ts';

const secretKey = generateSecretKey();
const pubkey = getPublicKey(secretKey);
const templateWith = (tags: string[][], kind = 1) => ({
  kind,
  tags,
  content: 'ключ "🔑"\n',
  created_at: 1_700_000_000,
});
const zeroBits = (id: string) => 256 - BigInt(`0x${id}`).toString(2).length;

afterEach(() => setPowDifficultyOverride(undefined));

test.each([
  ['40', 32],
  [20, 20],
  [' 7 ', 7],
  ['-1', undefined],
  ['abc', undefined],
  ['12.5', undefined],
  ['   ', undefined],
  [null, undefined],
])('parsePowDifficulty reads %j as %j', (value, bits) => expect(parsePowDifficulty(value)).toBe(bits));

test('minePow and finalizeWithPow reach the requested difficulty', async () => {
  const tags = [
    ['nonce', '5', '1'],
    ['p', pubkey],
  ];
  const mined = await minePow(templateWith(tags), pubkey, 10);
  expect(mined.tags).toEqual([
    ['p', pubkey],
    ['nonce', expect.stringMatching(/^\d+$/), '10'],
  ]);
  expect(zeroBits(getEventHash({ ...mined, pubkey }))).toBeGreaterThanOrEqual(10);

  setPowDifficultyOverride(6);
  const event = await finalizeWithPow(templateWith([]), secretKey);
  expect(zeroBits(event.id)).toBeGreaterThanOrEqual(6);
  expect(isProperlySigned(event)).toBe(true);
});

test.each([
  ['removes the nonce if the difficulty is 0', 0, 1, [['nonce', '5', '0']], []],
  [
    'uses the event’s difficulty if it is higher than the setting',
    0,
    1,
    [['nonce', '', '8']],
    [['nonce', expect.any(String), '8']],
  ],
  [
    'uses the setting’s difficulty if it is higher than the event’s',
    4,
    1,
    [['nonce', '', '2']],
    [['nonce', expect.any(String), '4']],
  ],
  ['leaves relay logins unchanged', 16, 22_242, [['nonce', '5', '0']], [['nonce', '5', '0']]],
])('powPrepare %s', async (_, difficulty, kind, tags, expected) => {
  setPowDifficultyOverride(difficulty);
  expect((await powPrepare(templateWith(tags, kind), pubkey)).tags).toEqual(expected);
});
