import { expect, test } from 'vitest';
import { makeInvoice } from '../../../../test/network/invoices.ts';
import { idOf, NOW_MS, personOf, rowOf } from './chat-row.fixture.ts';
import { foldZaps } from './fold-zaps.ts';

test('a copied payment proof does not replace the original zap, and each payer counts once', () => {
  const { preimage, text } = makeInvoice(21_000);
  const tags = Object.entries({ bolt11: text, preimage, amount: '21000' });
  const zap = (name: string, payer: string, on: string, ms: number) => rowOf(name, payer, { on, ms, kind: 9735, tags });
  const zaps = foldZaps([
    zap('copy', 'eve', 'of eve', NOW_MS - 9),
    zap('zap', 'ann', 'of ben', NOW_MS),
    zap('again', 'ann', 'hello', NOW_MS),
  ]);
  expect(zaps.get(idOf('of ben'))).toMatchObject([{ pubkey: personOf('ann'), sats: 21 }]);
  expect(zaps.has(idOf('hello'))).toBe(false);
});
