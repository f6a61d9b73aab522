// An event is valid when its id is the hash of its fields and its author has signed that id (NIP-01, BIP-340). Relays
// send the same events again and again, so the ids of valid ones are remembered, also across reloads.
import { BoundedSet } from '../bounded-set.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { KvStore } from '../contracts/store.ts';
import { perfSample, perfTimed } from '../debug/performance-timeline.ts';
import { VERIFIED_IDS_PREFIX } from '../names/kv-prefixes.ts';
import { ChunkedIdLog } from './chunked-id-log.ts';
import { workerVerifyBatch } from './crypto-workers.ts';
import { mapInSlices } from './in-slices.ts';
import { eventIdMatches, signatureEngine } from './signature-engine.ts';
import type { SignatureTriple } from './types.ts';

export { workerVerifyBatch };

/** Returns one boolean per triple, in order. Anything but `true` means invalid; a rejection says nothing. */
export type BatchVerifier = (triples: readonly SignatureTriple[]) => Promise<readonly unknown[]>;

/** Half an id is enough to distinguish events, and the log can hold twice as many. */
const PREFIX_CHARS = 32;
const CHUNK_IDS = 256;
const KEPT_CHUNKS = 96;
const FLUSH_MS = 10_000;
const MAX_VERIFIED = CHUNK_IDS * KEPT_CHUNKS;

let verifiedIdMemo = new BoundedSet<string>(MAX_VERIFIED);
let log: ChunkedIdLog | undefined;
let logLoading: Promise<void> | undefined;

/** Makes verified ids outlive the page. Called once at start-up. */
export function initVerifiedIdLog(kv: () => KvStore): void {
  log ??= new ChunkedIdLog(kv, {
    prefix: VERIFIED_IDS_PREFIX,
    idChars: PREFIX_CHARS,
    chunkIds: CHUNK_IDS,
    keepChunks: KEPT_CHUNKS,
    flushMs: FLUSH_MS,
  });
}

/** Never throws: a malformed event is invalid. */
export function verifyEvent(event: NostrEvent): boolean {
  const startMs = performance.now();
  const known = decideFromMemo(event);
  const valid = known ?? signatureEngine().verify(event);
  const durationMs = performance.now() - startMs;
  perfSample(known ? 'crypto.verifyEvent (memo hit)' : 'crypto.verifyEvent', durationMs);
  if (known === undefined) perfSample('crypto.ec.verify (sync)', durationMs, 1, 'verifies');
  if (valid) remember(event.id);
  return valid;
}

/** Returns one boolean per event, in order. Signatures not seen before go to the verifier in one call. */
export async function verifyEvents(
  events: readonly NostrEvent[],
  verifyBatch: BatchVerifier = workerVerifyBatch,
): Promise<boolean[]> {
  const startMs = performance.now();
  const verdicts: (boolean | undefined)[] = await mapInSlices(events, decideFromMemo);
  perfSample('crypto.verifyEvents', performance.now() - startMs, events.length, 'events');
  const unknown = new Map<string, NostrEvent>();
  for (const [index, event] of events.entries()) {
    if (verdicts[index] === undefined) unknown.set(tripleKey(event), event);
  }
  if (unknown.size > 0) {
    const triples = [...unknown.values()].map(({ sig, id, pubkey }) => ({ sig, id, pubkey }));
    const results = await perfTimed(
      'crypto.ec.verify (batched)',
      () => answersOf(verifyBatch, triples),
      () => triples.length,
      'verifies',
    );
    const valid = new Set<string>();
    for (const [index, triple] of triples.entries()) {
      if (results[index] !== true) continue;
      valid.add(tripleKey(triple));
      remember(triple.id);
    }
    for (const [index, event] of events.entries()) verdicts[index] ??= valid.has(tripleKey(event));
  }
  return verdicts.map((verdict) => verdict === true);
}

/** When the verifier fails or returns too few results, the signatures are verified here. */
async function answersOf(verifyBatch: BatchVerifier, triples: readonly SignatureTriple[]): Promise<readonly unknown[]> {
  const answers = await verifyBatch(triples).catch(() => []);
  return answers.length === triples.length
    ? answers
    : mapInSlices(triples, (triple) => signatureEngine().verify(triple));
}

const tripleKey = ({ sig, id, pubkey }: SignatureTriple): string => `${id}|${sig}|${pubkey}`;

/**
 * The verdict if no signature has to be verified. The id is a hash that includes the author, so a known id is valid
 * with any `sig`.
 */
function decideFromMemo(event: NostrEvent): boolean | undefined {
  loadLog();
  if (!eventIdMatches(event)) return false;
  return verifiedIdMemo.has(event.id.slice(0, PREFIX_CHARS)) || undefined;
}

function remember(id: string): void {
  const prefix = id.slice(0, PREFIX_CHARS);
  if (verifiedIdMemo.addNew(prefix)) log?.add(prefix);
}

function loadLog(): void {
  if (logLoading || !log) return;
  logLoading = log.load().then((kept) => {
    // Ids verified meanwhile are the newest.
    verifiedIdMemo = new BoundedSet(MAX_VERIFIED, [...kept, ...verifiedIdMemo]);
  });
}
