// The time for checking many signatures must fall with the number of processors.
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { CryptoWorkerPool } from '#src/core/relay/crypto-workers.ts';
import { bundleWorker, startWorker } from '../worker-threads.ts';

const EVENTS = 2_000;
const script = await bundleWorker('src/core/relay/crypto.worker.ts');
const four = new CryptoWorkerPool(Array.from({ length: 4 }, () => startWorker(script)));
const one = new CryptoWorkerPool([startWorker(script)]);

const { id, sig, pubkey } = finalizeEvent({ kind: 1, created_at: 1, tags: [], content: '' }, generateSecretKey());
const triples = Array.from({ length: EVENTS }, () => ({ id, sig, pubkey }));

async function check(pool: CryptoWorkerPool): Promise<void> {
  const verdicts = await pool.verify(triples);
  if (verdicts.length !== EVENTS || verdicts.includes(false)) throw new Error('a valid event was refused');
}

// The first job has to wait until the compiled module is loaded.
await Promise.all([check(four), check(one)]);

export default {
  name: `check ${EVENTS} signatures, four workers`,
  peer: 'one worker',
  atLeast: 3,
  ours: () => check(four),
  theirs: () => check(one),
};
