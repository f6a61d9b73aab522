// After an absence, the page passes thousands of wraps to its workers.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { CryptoWorkerPool } from '#src/core/relay/crypto-workers.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { openTogether } from '#src/community/sync/opening/open-together.ts';
import { isRefusal, type Verdict } from '#src/community/sync/opening/opened-wraps.ts';
import { isPending, takeInnerLayer, takeOuterLayer } from '#src/community/sync/opening/read-wrap.ts';
import { loadCompiledEngine } from '../../compiled-engine.ts';
import { bundleWorker, startWorker } from '../worker-threads.ts';
import { stream, writeMessage } from '../write-message.ts';

const WRAPS = 10_000;

const idHex = '4d'.repeat(32) as ChannelId;
const channel = { idHex, streams: [{ epoch: 0n, group: stream }] };
/**
 * The index serves as the time in milliseconds, so no two messages have the same time.
 */
const written = await Promise.all(Array.from({ length: WRAPS }, (_, ms) => writeMessage(idHex, ms)));
const wraps = written.map(({ wrap }) => wrap);

const startFour = async (entry: string) => {
  // The script is bundled once and then started four times.
  const script = await bundleWorker(entry);
  return new CryptoWorkerPool(Array.from({ length: 4 }, () => startWorker(script)));
};
const openers = await startFour('src/community/sync/opening/opening.worker.ts');
const checkers = await startFour('src/core/relay/crypto.worker.ts');
await loadCompiledEngine();

/**
 * Here the workers do both layers and the signatures, and the page only gets the verdicts.
 */
const openThere = async (): Promise<void> => demand(await openTogether(wraps, channel, undefined, openers));

async function openHere(): Promise<void> {
  // The page takes off the outer layer itself. Wraps that are already decided at this point drop
  // out and would be missing in the count.
  const pending = wraps.map((wrap) => takeOuterLayer(wrap, channel)).filter(isPending);
  // The answers are matched to the seals by their place, so the list of pending wraps must not
  // change before the filter below.
  const areSound = await checkers.verify(pending.map(({ seal }) => seal));
  // The inner layer is opened only for seals whose signature and id both hold.
  demand(pending.filter(({ seal }, at) => areSound[at] && eventIdMatches(seal)).map(takeInnerLayer));
}

function demand(verdicts: readonly (Verdict | undefined)[]): void {
  // Refusals and missing verdicts don't count, so a single lost wrap makes the run fail.
  const messages = verdicts.filter((verdict) => verdict && !isRefusal(verdict));
  if (messages.length !== WRAPS) throw new Error('a sound message was refused');
}

// The first jobs have to wait until the workers have started.
await openThere();
// Each side uses a pool of its own, so both have to run once.
await openHere();

export default {
  name: `open ${WRAPS} wraps in four workers`,
  peer: 'opening them on the page, with their signatures checked in four workers',
  atLeast: 2,
  ours: openThere,
  theirs: openHere,
};
