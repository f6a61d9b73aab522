import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { edition, newestOn, ownTags, pubkey, startAccountNetwork } from '../own/account-device.fixture.ts';
import { isPayableUri } from './payable-uri.ts';
import {
  fetchPaymentTargets,
  parsePaymentTargets,
  paymentTargetTags,
  publishPaymentTargets,
  readPaymentTargets,
} from './payment-targets.ts';
import { PAYMENT_TARGET_TYPES } from './payment-types.ts';
import { decodeSilentPaymentAddress } from './silent-payment-address.ts';

// Addresses from the vectors of BIP-173, BIP-350 and BIP-352.
const WITNESS = 'bc1qrp33g0q5c5txsp9arysrx4k6zdkfs4nce4xj0gdcccefvpysxf3qccfmv3';
const TAPROOT = 'bc1p0xlxvlhemja6c4dqv22uapctqupfhlxm9h8z3k2e72q4k9hcz7vqzk5jj0';
const SILENT =
  'sp1qqgste7k9hx0qftg6qmwlkqtwuy6cycyavzmzj85c6qdfhjdpdjtdgqjuexzk6murw56suy3e0rd2cgqvycxttddwsvgxe2usfpxumr70xc9pkqwv';
/** The same keys on testnet. */
const TEST_SILENT =
  'tsp1qqgste7k9hx0qftg6qmwlkqtwuy6cycyavzmzj85c6qdfhjdpdjtdgqjuexzk6murw56suy3e0rd2cgqvycxttddwsvgxe2usfpxumr70xc3wk4yh';

test.each([
  ['bitcoin', ` ${WITNESS} `, true],
  ['bitcoin', TAPROOT, true],
  ['bitcoin', 'BC1QW508D6QEJXTDG4Y5R3ZARVARY0C5XW7KV8F3T4', true],
  ['bitcoin', '1A1zP1eP5QGefi2DMPTfTL5SLmv7DivfNa', true],
  ['bitcoin', '3J98t1WpEZ73CNmQviecrnyiWrnqRhWNLy', true],
  ['bitcoin', SILENT, true],
  ['bitcoin', SILENT.replace('qqgs', 'qqgt'), false],
  ['bitcoin', TEST_SILENT, false],
  ['bitcoin', 'bc1q0xlxvlhemja6c4dqv22uapctqupfhlxm9h8z3k2e72q4k9hcz7vqh2y7hd', false],
  ['bitcoin', 'BC1SW50QGDZ25J', false],
  ['bitcoin', 'tb1qw508d6qejxtdg4y5r3zarvary0c5xw7kxpjzsx', false],
  ['lightning', 'ana@wallet.example', true],
  ['lightning', 'ana@b@wallet.example', false],
  ['lightning', 'LNURL1DP68GURN8GHJ7', true],
  ['nano', `nano_2${'1'.repeat(59)}`, false],
  ['cashme', '$ana', true],
  ['venmo', 'ana maria', false],
] as const)('the payment type %s accepts %s: %s', (type, authority, isValid) => {
  expect(PAYMENT_TARGET_TYPES.find((method) => method.type === type)?.validate(authority)).toBe(isValid);
});

test('a payment name links to its owner’s page, with or without a prefix such as $ or @', () => {
  const pageOf = (type: string, name: string) =>
    new URL(PAYMENT_TARGET_TYPES.find((method) => method.type === type)?.uri?.(name) ?? '').pathname;
  expect([pageOf('cashme', '$ana'), pageOf('cashme', 'ana'), pageOf('venmo', '@ana')]).toEqual([
    '/$ana',
    '/$ana',
    '/u/ana',
  ]);
});

test('decodeSilentPaymentAddress returns two keys, and rejects mixed case', () => {
  const { network, scanPubKey, spendPubKey, version } = decodeSilentPaymentAddress(SILENT.toUpperCase());
  expect([network, version, scanPubKey.length, spendPubKey.length]).toEqual(['mainnet', 0, 33, 33]);
  expect(() => decodeSilentPaymentAddress(`S${SILENT.slice(1)}`)).toThrow('mixed case');
});

test.each([
  [`bitcoin:${TAPROOT}?amount=0.1`, true],
  [`BITCOIN:?SP=${SILENT.toUpperCase()}`, true],
  ['lightning:ana@wallet.example', true],
  ['bitcoin:', false],
  [`bitcoin:nobody?sp=${SILENT}`, false],
  [`monero:${'4'.repeat(95)}`, false],
  [`bitcoin:${'1'.repeat(200_000)}`, false],
])('isPayableUri accepts %.60s: %s', (uri, isPayable) => expect(isPayableUri(uri)).toBe(isPayable));

test('parsePaymentTargets returns the first valid address of each type, in display order', () => {
  const tags = [
    ['payto', 'venmo', 'ana'],
    ['payto', ' Bitcoin ', 'none'],
    ['payto', 'bitcoin', ` ${TAPROOT}`],
    ['payto', 'bitcoin', WITNESS],
    ['payto', 'shells', 'ana'],
  ];
  const targets = parsePaymentTargets({ kind: 10_133, tags });
  expect(targets).toEqual([
    { type: 'bitcoin', authority: TAPROOT },
    { type: 'venmo', authority: 'ana' },
  ]);
  expect(paymentTargetTags(targets.toReversed())[0]).toEqual(['payto', 'bitcoin', TAPROOT]);
});

test('readPaymentTargets distinguishes an unusable or unread Bitcoin address from a missing one', async () => {
  const network = await startAccountNetwork();
  const device = await network.openDevice();
  const lacks = async () => (await readPaymentTargets(device.nostr, device.eventStore, pubkey)).lacksBitcoin;
  expect(await lacks()).toBeUndefined();
  for (const relay of network.relays) relay.script({ closeRequests: 'error: busy' });
  expect(await lacks()).toBe('unread');
  for (const relay of network.relays) relay.script();
  network.relays[0].add(edition({ kind: 10_133, created_at: 1_000, tags: [['payto', 'Bitcoin', 'bc1qtypo']] }));
  expect(await lacks()).toBe('unusable');
  await network.close();
});

test('fetchPaymentTargets returns the newest address, and publishing keeps unknown payment types', async () => {
  const network = await startAccountNetwork();
  const kind = 10_133;
  network.relays[0].add(edition({ kind, created_at: 1_000, tags: [['payto', 'venmo', 'old']] }));
  network.relays[1].add(
    edition({
      kind,
      created_at: 2_000,
      tags: [
        ['payto', 'venmo', 'new'],
        ['payto', 'shells', 'ana'],
      ],
    }),
  );
  network.relays[1].script({ delayMs: 50 });
  const device = await network.openDevice();
  expect(await fetchPaymentTargets(device.nostr, device.eventStore, pubkey)).toEqual([
    { type: 'venmo', authority: 'new' },
  ]);

  await publishPaymentTargets(device, [{ type: 'cashme', authority: '$ana' }], [{ type: 'venmo', authority: 'new' }]);
  expect(ownTags(newestOn(network.relays, kind))).toEqual([
    ['payto', 'cashme', '$ana'],
    ['payto', 'shells', 'ana'],
    ['alt', 'Payment targets'],
  ]);
  await network.close();
});

test('an address that another device has replaced or removed does not return with the next change', async () => {
  const network = await startAccountNetwork();
  const kind = 10_133;
  const seen = [
    { type: 'venmo', authority: 'old' },
    { type: 'lightning', authority: 'ana@wallet.example' },
  ] as const;
  for (const relay of network.relays) relay.add(edition({ kind, tags: [['payto', 'venmo', 'new']] }));
  await publishPaymentTargets(await network.openDevice(), [...seen, { type: 'cashme', authority: '$ana' }], seen);
  expect(parsePaymentTargets(newestOn(network.relays, kind))).toEqual([
    { type: 'cashme', authority: '$ana' },
    { type: 'venmo', authority: 'new' },
  ]);
  await network.close();
});
