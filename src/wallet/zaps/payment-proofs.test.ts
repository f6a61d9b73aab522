import { sha256 } from '@noble/hashes/sha2.js';
import { hexToBytes } from '@noble/hashes/utils.js';
import { bech32 } from '@scure/base';
import { expect, test } from 'vitest';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { onchainZapTxid, verifyPrivateZapReceipt } from './payment-proofs.ts';

// From the examples of BOLT 11.
const COFFEE =
  'lnbc2500u1pvjluezsp5zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zygspp5qqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqypqdq5xysxxatsyp3k7enxv4jsxqzpu9qrsgquk0rl77nj30yxdy8j9vdx85fkpmdla2087ne0xh8nhedh8w27kyke0lp53ut353s06fv3qfegext0eh0ymjpf39tuven09sam30g4vgpfna3rh';
const DONATION =
  'lnbc1pvjluezsp5zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zygspp5qqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqypqdpl2pkx2ctnv5sxxmmwwd5kgetjypeh2ursdae8g6twvus8g6rfwvs8qun0dfjkxaq9qrsgq357wnc5r2ueh7ck6q93dj32dlqnls087fxdwk8qakdyafkq3yap9us6v52vjjsrvywa6rt52cm9r9zqt8r2t7mlcwspyetp5h2tztugp9lfyql';
const HASH = '0001020304050607080900010203040506070809000102030405060708090102';

test.each([
  ['an amount', COFFEE, { amountMsats: 250_000_000, paymentHash: HASH, expiresSecs: 1_496_314_718 }],
  [
    'capitals',
    ` ${COFFEE.toUpperCase()}\n`,
    { amountMsats: 250_000_000, paymentHash: HASH, expiresSecs: 1_496_314_718 },
  ],
  ['no amount', DONATION, { paymentHash: HASH, expiresSecs: 1_496_318_258 }],
  ['a typing error', COFFEE.replace('2500u', '2500n'), {}],
  ['another prefix', 'npub1', {}],
])('parseBolt11 reads an invoice with %s', (_, invoice, expected) => expect(parseBolt11(invoice)).toEqual(expected));

const preimage = '5a'.repeat(32);
const hashWords = bech32.toWords(sha256(hexToBytes(preimage)));
const invoice = bech32.encode('lnbc210n', [...Array(7).fill(0), 1, 1, 20, ...hashWords, ...Array(104).fill(0)], false);

test.each([
  ['with its preimage', { bolt11: invoice, preimage, amount: '21000' }, true],
  ['for another amount', { bolt11: invoice, preimage, amount: '21' }, false],
  ['with the preimage of another payment', { bolt11: invoice, preimage: 'a5'.repeat(32), amount: '21000' }, false],
  ['without an invoice', { preimage, amount: '21000' }, false],
])('verifyPrivateZapReceipt for a receipt %s', (_, tags, counts) => {
  expect(verifyPrivateZapReceipt({ kind: 9735, tags: Object.entries(tags) }) !== undefined).toBe(counts);
});

test.each([
  [`bitcoin:tx:${HASH}`, '1', HASH],
  [`bitcoin:tx:${HASH.replace('0a', '0A')}0`, '1', undefined],
  [`bitcoin:tx:${HASH}`, '0', undefined],
])('onchainZapTxid for a zap that names %s and %s sats', (i, amount, txid) => {
  expect(onchainZapTxid({ kind: 8333, tags: Object.entries({ i, amount }) })).toBe(txid);
});
