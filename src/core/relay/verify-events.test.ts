import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '../contracts/events.ts';
import type { BatchVerifier } from './verify-events.ts';

const secretKey = generateSecretKey();
const sign = (content: string): NostrEvent => {
  const { id, pubkey, created_at, kind, tags, sig } = finalizeEvent(
    { kind: 1, created_at: 1, tags: [], content },
    secretKey,
  );
  return { id, pubkey, created_at, kind, tags, content, sig };
};
const [one, two, three] = [sign('1'), sign('2'), sign('3')];
const altered = { ...one, content: 'altered' };
const forged = { ...two, sig: one.sig };

/** A new module with no remembered ids. */
let verifier: typeof import('./verify-events.ts');
beforeEach(async () => {
  vi.resetModules();
  verifier = await import('./verify-events.ts');
});

test('verifyEvents returns a verdict for each event, and checks each signature once', async () => {
  const verifyBatch = vi.fn<BatchVerifier>(async (triples) => triples.map(({ sig }) => sig !== one.sig));
  const verdicts = await verifier.verifyEvents([two, altered, forged, two, three], verifyBatch);
  expect(verdicts).toEqual([true, false, false, true, true]);
  expect(verifyBatch.mock.calls).toEqual([[[two, forged, three].map(({ sig, id, pubkey }) => ({ sig, id, pubkey }))]]);
});

test.each([
  ['fails', () => Promise.reject(new Error('worker died'))],
  ['returns too few verdicts', async () => [true]],
])('verifyEvents checks the events itself if the batch verifier %s', async (_, verifyBatch) => {
  expect(await verifier.verifyEvents([one, forged, three], verifyBatch)).toEqual([true, false, true]);
});

test('verifyEvent checks the signature of an id only once, but the content each time', async () => {
  expect(verifier.verifyEvent(forged)).toBe(false);
  expect(verifier.verifyEvent(two)).toBe(true);
  expect(verifier.verifyEvent(forged)).toBe(true); // the id commits to the author
  expect(verifier.verifyEvent({ ...two, content: 'altered' })).toBe(false);
  const verifyBatch = vi.fn<BatchVerifier>(async () => []);
  expect(await verifier.verifyEvents([two], verifyBatch)).toEqual([true]);
  expect(verifyBatch).not.toHaveBeenCalled();
});
