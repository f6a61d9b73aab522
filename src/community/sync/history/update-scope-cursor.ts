import { nowSeconds } from '#src/core/clock.ts';
import { scopeCursorName } from '#src/core/names/kv-prefixes.ts';
import { listFolded } from '#src/core/store/fold-cache.ts';
import { newScopeCursor, type ScopeCursor, type ScopeCursorPatch } from './scope-cursor.ts';
import { mergeScopeCursor, withHole } from './merge-scope-cursors.ts';
import { loadScopeCursor, scopeCursors } from './scope-cursor-store.ts';

/** From here on, reading all cursors takes less time than one request for each. */
const MANY_SCOPES = 50;

/** In the order of `scopes`. */
export async function loadScopeCursors(scopes: readonly string[]): Promise<(ScopeCursor | undefined)[]> {
  if (scopes.length < MANY_SCOPES) return Promise.all(scopes.map(loadScopeCursor));
  const cursors = await listFolded<ScopeCursor>(scopeCursorName(''));
  return scopes.map((scope) => cursors.get(scope));
}

/** For what several relays cover together. Those who read a single one use `scopeCursors.advance`. */
export const updateScopeCursor = (scope: string, patch: ScopeCursorPatch): Promise<ScopeCursor> =>
  scopeCursors.change(scope, (stored) => mergeScopeCursor(stored, patch));

/** Starts over. */
export const resetScopeCursor = (
  scope: string,
  streams: string,
  { reopen = false }: { readonly reopen?: boolean } = {},
): Promise<ScopeCursor> =>
  scopeCursors.change(scope, () => ({ ...newScopeCursor(streams), ...(reopen && { reopen }) }));

/** Records that messages up to this second may be missing. */
export async function noteScopeHole(scope: string, untilSecs: number): Promise<void> {
  await scopeCursors.change(scope, (stored) => stored && withHole(stored, untilSecs, nowSeconds()));
}
