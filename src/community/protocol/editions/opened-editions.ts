// Extracts control editions from rumors. Each is decoded only once, even if that fails.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { clearFoldMemo } from '../fold/fold-memo.ts';
import type { ControlEdition, PlainRumor } from '../types.ts';
import { decodeControlEdition } from './decode-control-edition.ts';
import { clearEntityIds } from './entity-ids-of.ts';

/** By the id of the rumor. `null` if it isn't an edition. */
const memo = new BoundedMap<string, ControlEdition | null>(20_000);

/** The rumors that are editions, in the same order. */
export function decodeControlEditions(openedRumors: readonly PlainRumor[]): ControlEdition[] {
  const start = performance.now();
  const editions = openedRumors.flatMap(
    (opened) => editionOnce(opened.rumorId, () => decodeControlEdition(opened)) ?? [],
  );
  perfSample('fold.openControlEditions', performance.now() - start, editions.length, 'editions');
  return editions;
}

function editionOnce(id: string, open: () => ControlEdition | undefined): ControlEdition | undefined {
  if (memo.size === 0) registerExitReset('control editions', clearControlEditionMemos);
  return memo.recall(id, () => orNothing(open) ?? null) ?? undefined;
}

function orNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined; // anyone can publish garbage, and it is only decoded once
  }
}

/** Clears the decoded editions and the folds based on them. */
export function clearControlEditionMemos(): void {
  memo.clear();
  clearEntityIds();
  clearFoldMemo();
}
