import { setTimeout as sleep } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { loadCompiledEngine } from '../../compiled-engine.ts';
import { spoilCall } from '../../e2e/support/hostile-caller.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import { Attacker, nameOf } from '../locked-out/attacker.ts';
import { floodsFor } from './floods.ts';

export interface FloodTargets {
  readonly relay: RelayUrl;
  /** What the relay has stored. */
  readonly events: readonly NostrEvent[];
  /** The secret keys of strangers who have joined, and so count as members. */
  readonly joined: readonly Uint8Array[];
  /** They receive direct messages. */
  readonly readers: readonly Pubkey[];
  /** They receive invites. */
  readonly invited: readonly Pubkey[];
  /** The channel whose call receives signals. */
  readonly call: string;
}

export type FloodPart = readonly [name: string, ...events: readonly NostrEvent[]];

/** Runs in a worker, and posts each event until the worker is terminated. */
export async function makeFloods(): Promise<void> {
  const { call, events, invited, joined, readers, relay: url } = workerData as FloodTargets;
  await loadCompiledEngine();
  const post = (...part: FloodPart) => parentPort?.postMessage(part);
  const attacker = new Attacker(seededCommunity([url]), nameOf(), joined.map(nameOf), events);
  spoilCall([{ url, events, add: (...wraps) => post('call signals', ...wraps) }], call, async () => []);
  const startMs = Date.now();
  await Promise.all(
    Object.entries(floodsFor(readers, invited)).map(async ([name, { make, perSecond }]) => {
      for (let turn = 0; ; turn++) {
        post(name, await make(attacker, turn));
        await sleep(Math.max(0, startMs + ((turn + 1) * 1_000) / perSecond - Date.now()));
      }
    }),
  );
}
