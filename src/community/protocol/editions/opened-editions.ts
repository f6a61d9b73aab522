// The control editions in what relays and the device hold. Each is opened and decoded once, also when it fails.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { openStreamRumor, type StreamWrap } from '../codec/open-stream-wrap.ts';
import { clearFoldMemo } from '../fold/fold-memo.ts';
import type { ControlEdition, PlainRumor, StreamKey } from '../types.ts';
import { decodeControlEdition } from './decode-control-edition.ts';
import { clearEntityIds } from './entity-ids-of.ts';

/** By the id of a wrap or of a rumor; null for one that is no edition. */
const memo = new BoundedMap<string, ControlEdition | null>(20_000);

/** The rumors that are editions, in their order. */
export function decodeControlEditions(openedRumors: readonly PlainRumor[]): ControlEdition[] {
  const start = performance.now();
  const editions = openedRumors.flatMap(
    (opened) => editionOnce(opened.rumorId, () => decodeControlEdition(opened)) ?? [],
  );
  perfSample('fold.openControlEditions', performance.now() - start, editions.length, 'editions');
  return editions;
}

/** A wrap under a key that isn't given is left for the day when it is. */
export function openControlWraps(wraps: readonly StreamWrap[], streamKeys: readonly StreamKey[]): ControlEdition[] {
  const keys = new Map(streamKeys.map((key) => [key.pk as string, key]));
  return wraps.flatMap((wrap) => {
    const key = keys.get(wrap.pubkey);
    if (!key && !memo.has(wrap.id)) return [];
    return editionOnce(wrap.id, () => key && decodeControlEdition(openStreamRumor(wrap, key))) ?? [];
  });
}

function editionOnce(id: string, open: () => ControlEdition | undefined): ControlEdition | undefined {
  if (memo.size === 0) registerExitReset('control editions', clearControlEditionMemos);
  return memo.recall(id, () => orNothing(open) ?? null) ?? undefined;
}

function orNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined; // anyone can write nonsense, and it costs one look
  }
}

/** Forgets what was decoded and what was folded from it. */
export function clearControlEditionMemos(): void {
  memo.clear();
  clearEntityIds();
  clearFoldMemo();
}
