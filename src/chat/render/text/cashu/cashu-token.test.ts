import { hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { formatCashuAmount, mintHostLabel } from './cashu-labels.ts';
import { parseCashuToken } from './cashu-token.ts';
import { decodeCbor } from './decode-cbor.ts';

const v3 = (token: unknown) => `cashuA${Buffer.from(JSON.stringify(token)).toString('base64')}`;
const v4 = (hex: string) => `cashuB${Buffer.from(hex, 'hex').toString('base64url')}`;

test('parseCashuToken adds up the valid proofs of a version 3 token', () => {
  const token = v3({
    token: [
      { mint: '', proofs: [{ amount: 1, secret: 'a' }, { amount: 2, secret: '' }, { amount: '4', secret: 'b' }, 7] },
      { mint: 'https://mint.example', proofs: { amount: 8 } },
      null,
    ],
    memo: '???>>>',
  });
  const info = {
    version: 3,
    amount: 3,
    unit: 'sat',
    mint: 'https://mint.example',
    memo: '???>>>',
    proofs: 2,
    secrets: ['a', 'b'],
  };
  expect(parseCashuToken(token)).toEqual(info);
  const urlSafe = token.replace(/\+/g, '-').replace(/\//g, '_').replace(/=/g, '');
  expect(urlSafe).not.toBe(token);
  expect(parseCashuToken(`cashu:${urlSafe}`)).toEqual(info);
});

test('parseCashuToken reads a version 4 token, and ignores unknown fields', () => {
  // {"t": [{"i": h'00', "p": [{"a": 8, "s": "x", "w": null}]}], "u": "usd", "m": "m"}
  const hex = 'a3617481a261694100617081a3616108617361786177f661756375736461 6d616d'.replace(' ', '');
  expect(parseCashuToken(v4(hex))).toEqual({
    version: 4,
    amount: 8,
    unit: 'usd',
    mint: 'm',
    proofs: 1,
    secrets: ['x'],
  });
});

test.each([
  ['an unknown version', v3({ token: [{ proofs: [{ amount: 1 }] }] }).replace('cashuA', 'cashuC')],
  ['capitals', v3({ token: [{ proofs: [{ amount: 1 }] }] }).replace('cashu', 'CASHU')],
  ['no positive amount', v3({ token: [{ proofs: [{ amount: -1 }] }] })],
  ['invalid JSON', 'cashuAeyJ0b2tlbiI6W119eyJ0b2tlbiI6W119'],
  ['invalid Base64', 'cashuA====='],
  ['nothing', 'cashuB'],
])('parseCashuToken rejects a token with %s', (_, text) => expect(parseCashuToken(text)).toBeUndefined());

test.each([
  ['1bffffffffffffffff', 'too large'],
  ['9fff', 'length encoding'],
  ['f93c00', 'simple value'],
  ['c000', 'major type'],
  ['5a7fffffff00', 'byte string'],
  ['6261', 'text string'],
  ['9a7fffffff00', 'end of input'],
  ['81'.repeat(100_000), 'too deeply'],
])('decodeCbor rejects %.16s', (hex, reason) => expect(() => decodeCbor(hexToBytes(hex))).toThrow(reason));

test('decodeCbor reads numbers of all lengths', () => {
  expect(decodeCbor(hexToBytes('8718181901001a000100001b000000010000000020f4f5'))).toEqual([
    24,
    256,
    65_536,
    2 ** 32,
    -1,
    false,
    true,
  ]);
});

test.each([
  [2100, 'sat', '2,100 sat'],
  [1050, 'usd', '$10.50'],
  [5, 'eur', '€0.05'],
  [5, 'SAT', '5 SAT'],
  [5, 'constructor', '5 constructor'],
])('formatCashuAmount(%d, %s) returns %s', (amount, unit, label) =>
  expect(formatCashuAmount(amount, unit)).toBe(label),
);

test('mintHostLabel returns the host of a mint URL', () => {
  expect(['https://mint.example:81/a', 'a mint', ''].map(mintHostLabel)).toEqual([
    'mint.example:81',
    'a mint',
    'unknown mint',
  ]);
});
