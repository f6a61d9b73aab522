// While workers open the wraps that arrived during an absence, the page must react to the user. Its own part is only to
// pass on the wraps and to receive the messages.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { type CryptoWorker, CryptoWorkerPool } from '#src/core/relay/crypto-workers.ts';
import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { openTogether } from '#src/community/sync/opening/open-together.ts';
import { isRefusal, type Verdict } from '#src/community/sync/opening/opened-wraps.ts';
import { readWrap } from '#src/community/sync/opening/read-wrap.ts';
import type { OpeningJob } from '#src/community/sync/opening/types.ts';
import { loadCompiledEngine } from '../../compiled-engine.ts';
import { stream, writeMessage } from '../write-message.ts';

const WRAPS = 2_000;

const idHex = '4d'.repeat(32) as ChannelId;
const channel = { idHex, streams: [{ epoch: 0n, group: stream }] };
const written = await Promise.all(Array.from({ length: WRAPS }, (_, ms) => writeMessage(idHex, ms)));
const wraps = written.map(({ wrap }) => wrap);
await loadCompiledEngine();
const opened = new Map(wraps.map((wrap) => [wrap.id, readWrap(wrap, channel)]));

/** A worker that already knows the results, so that only the communication is measured. */
function startKnowing(): CryptoWorker {
  const worker: CryptoWorker = {
    onmessage: null,
    onerror: null,
    terminate: () => {},
    postMessage(job: OpeningJob) {
      const { id, wraps: part } = structuredClone(job);
      const ids = (JSON.parse(part) as StreamWrap[]).map((wrap) => wrap.id);
      const data = structuredClone({ id, results: ids.map((wrapId) => opened.get(wrapId)) });
      queueMicrotask(() => Reflect.apply(worker.onmessage ?? (() => {}), worker, [{ data }]));
    },
  };
  return worker;
}

const workers = new CryptoWorkerPool(Array.from({ length: 4 }, startKnowing));

function demand(verdicts: readonly (Verdict | undefined)[]): void {
  const messages = verdicts.filter((verdict) => verdict && !isRefusal(verdict));
  if (messages.length !== WRAPS) throw new Error('a sound message was refused');
}

export default {
  name: `hand ${WRAPS} wraps to workers`,
  peer: 'opening them',
  atMost: 0.1,
  ours: async () => demand(await openTogether(wraps, channel, undefined, workers)),
  theirs: () => demand(wraps.map((wrap) => readWrap(wrap, channel))),
};
