import 'fake-indexeddb/auto';
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PaymentTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { claimName, onchainProofs } from '../zaps/onchain-proofs.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';
import { watchClaims } from './watch-claims.ts';

const [payer, recipient, liar] = [3, 4, 5].map((digit) =>
  bytesToHex(schnorr.getPublicKey(new Uint8Array(32).fill(digit))),
);
const output = (owner: string, value: number) => ({ scriptpubkey_address: bitcoinAddressForPubkey(owner), value });

test('hundreds of false claims by one payer do not delay the check of a real one', async () => {
  const real = { txid: 'a'.repeat(64), payer: payer!, recipient: recipient! };
  const lies = Array.from({ length: 300 }, (_, at) => ({
    txid: at.toString(16).padStart(64, '0'),
    payer: liar!,
    recipient: recipient!,
  }));
  let askedCount = 0;
  vi.stubGlobal('fetch', async (address: string) => {
    askedCount++;
    if (!address.endsWith(real.txid)) return new Response('', { status: 404 });
    const vin = [{ prevout: output(payer!, 9_000) }];
    return Response.json({ txid: real.txid, vin, vout: [output(recipient!, 5_000)], status: { confirmed: true } });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const means = { apis: ['https://explorer.example'], fetchTargets: async () => [] };
  onTestFinished(watchClaims([real, ...lies], means));
  await vi.waitFor(() => expect(onchainProofs().get(claimName(real))).toBe(5_000));
  expect(askedCount).toBeLessThan(20);
});

test('a claim is confirmed once a relay returns the recipient’s payment address', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const claim = { txid: 'b'.repeat(64), payer: payer!, recipient: recipient! };
  const authority = '1A1zP1eP5QGefi2DMPTfTL5SLmv7DivfNa';
  vi.stubGlobal('fetch', async () => {
    const vout = [{ scriptpubkey_address: authority, value: 5_000 }];
    const vin = [{ prevout: output(payer!, 9_000) }];
    return Response.json({ txid: claim.txid, vin, vout, status: { confirmed: true } });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const answers: (readonly PaymentTarget[])[] = [[], [{ type: 'bitcoin', authority }]];
  const means = { apis: ['https://explorer.example'], fetchTargets: async () => answers.shift() ?? [] };
  onTestFinished(watchClaims([claim], means));
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  await vi.advanceTimersByTimeAsync(5_000);
  await vi.waitFor(() => expect(onchainProofs().get(claimName(claim))).toBe(5_000));
});
