import { beforeEach, expect, test, vi } from 'vitest';
import type { Signer } from '#src/core/contracts/signer.ts';

const cached = { counterparty: 'p', ciphertext: 'cached' };
const unknown = { counterparty: 'p', ciphertext: 'unknown' };
const signer = { isDecryptCached: async (_, __, text) => text === 'cached' } as Signer;

let consent: typeof import('./decrypt-consent.ts');
beforeEach(async () => {
  vi.resetModules();
  consent = await import('./decrypt-consent.ts');
});
const mayDecrypt = (items: readonly (typeof cached)[]) => consent.gateBulkDecrypt(signer, 'nip44', items, true);

test.each([
  ['undecided and no prompt', undefined, [false, true]],
  ['declined', 'declined', [false, true]],
  ['allowed', 'allowed', [true, true]],
] as const)('gateBulkDecrypt with the consent %s', async (_, decision, expected) => {
  if (decision) consent.setDecryptConsent(decision);
  expect([await mayDecrypt([cached, unknown]), await mayDecrypt([cached])]).toEqual(expected);
  expect(consent.getDecryptConsent()).toBe(decision ?? null);
  expect(await consent.gateBulkDecrypt(signer, 'nip44', [unknown], consent.needsDecryptConsent('nsec'))).toBe(true);
});

test('concurrent gateBulkDecrypt calls share one prompt and its decision', async () => {
  const show = vi.fn<() => void>();
  consent.registerDecryptConsentPrompt(show);
  const batches = [mayDecrypt([unknown]), mayDecrypt([unknown])];
  await vi.waitFor(() => expect(show).toHaveBeenCalledOnce());
  consent.setDecryptConsent('allowed');
  expect(await Promise.all(batches)).toEqual([true, true]);
});
