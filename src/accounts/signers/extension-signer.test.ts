import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ExtensionSigner } from './extension-signer.ts';

const NEVER = () => new Promise<never>(() => {});

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('nostr', { signEvent: NEVER, nip44: { encrypt: NEVER, decrypt: NEVER } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('an unanswered signature or encryption times out, an unanswered decryption does not', async () => {
  const signer = new ExtensionSigner();
  const ended: string[] = [];
  const follow = (name: string, answer: Promise<unknown>) => void answer.catch(() => ended.push(name));
  follow('sign', signer.signEvent({ kind: 1, created_at: 1, tags: [], content: '' }));
  follow('encrypt', signer.nip44.encrypt('peer', 'text'));
  follow('decrypt', signer.nip44.decrypt('peer', 'text'));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ended).toEqual([]);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(ended).toEqual(['sign', 'encrypt']);
});
