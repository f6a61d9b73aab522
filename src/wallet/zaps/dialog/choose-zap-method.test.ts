import { expect, test } from 'vitest';
import { chooseZapMethod, listZapMethods } from './choose-zap-method.ts';

const XMR = { type: 'monero', authority: '4…' } as const;
const LN = { type: 'lightning', authority: 'ana@wallet.example' } as const;
const ADDRESS = { lud16: 'ana@wallet.example' };

test.each([
  ['nothing', {}, [], ['bitcoin']],
  ['a Lightning address', ADDRESS, [], ['bitcoin', 'lightning']],
  ['targets', {}, [LN, XMR], ['bitcoin', 'lightning', 'monero']],
] as const)('listZapMethods for an author with %s', (_, profile, targets, ids) =>
  expect(listZapMethods(profile, targets).map(({ id }) => id)).toEqual(ids),
);

test.each([
  ['lightning', true, true, 'lightning'],
  ['lightning', false, true, 'bitcoin'],
  ['bitcoin', true, false, 'lightning'],
  ['bitcoin', false, false, 'bitcoin'],
  ['monero', true, true, 'monero'],
  ['nano', true, true, 'lightning'],
] as const)(
  'chooseZapMethod for the preference %s (wallet: %s, signs transactions: %s) returns %s',
  (preferred, canPayLightning, canSignBitcoin, id) => {
    const options = listZapMethods(ADDRESS, [XMR]);
    expect(chooseZapMethod(options, { preferred, canPayLightning, canSignBitcoin })).toBe(id);
  },
);
