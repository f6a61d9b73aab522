import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { workerPublicKeys, workerSignBatch, workerVerifyBatch } from './crypto-workers.ts';
import { curveLibraryEngine, loadSignatureEngine, signatureEngine } from './signature-engine.ts';

test('the compiled signature engine loads in a page', async () => {
  await loadSignatureEngine();
  expect(signatureEngine()).not.toBe(curveLibraryEngine);
});

test('real workers verify, sign and derive public keys', async () => {
  // On a busy machine the pool would time out and do the work on the main thread.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const answers = vi.fn<() => void>();
  const RealWorker = Worker;
  vi.stubGlobal(
    'Worker',
    class extends RealWorker {
      constructor(...args: ConstructorParameters<typeof Worker>) {
        super(...args);
        this.addEventListener('message', answers);
      }
    },
  );
  const sk = generateSecretKey();
  const valid = finalizeEvent({ kind: 1, created_at: 1, tags: [], content: '' }, sk);
  const triples = Array.from({ length: 60 }, (_, i) => ({
    sig: i % 2 ? valid.sig : 'f'.repeat(128),
    id: valid.id,
    pubkey: valid.pubkey,
  }));
  expect(await workerVerifyBatch(triples)).toEqual(triples.map((_, i) => i % 2 === 1));
  const sigs = await workerSignBatch([
    { hash: valid.id, sk },
    { hash: '', sk },
  ]);
  expect(sigs).toEqual([expect.stringMatching(/^[0-9a-f]{128}$/), null]);
  const invalid = new Uint8Array(32);
  const pubkeys = await workerPublicKeys([...Array.from({ length: 9 }, () => sk), invalid]);
  expect(pubkeys).toEqual([...Array.from({ length: 9 }, () => valid.pubkey), null]);
  expect(answers.mock.calls.length).toBeGreaterThanOrEqual(3);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
