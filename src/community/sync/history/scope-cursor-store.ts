import { nowSeconds } from '#src/core/clock.ts';
import { scopeCursorName } from '#src/core/names/kv-prefixes.ts';
import { BeforeReading } from '#src/core/relay/before-reading.ts';
import { listFolded, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { mergeScopeCursor, newScopeCursor, type ScopeCursor, type ScopeCursorPatch, withHole } from './scope-cursor.ts';

/** From here on, reading all cursors takes less time than one request for each. */
const MANY_SCOPES = 50;

/** The last pending change of each scope. */
const turns = new Map<string, Promise<unknown>>();

const beforeReading = new BeforeReading<ScopeCursor>('scopes', (scope, cursor) => change(scope, () => cursor));

/** `scope`: a channel's id, or the name of anything else with its own history. */
export const loadScopeCursor = (scope: string): Promise<ScopeCursor | undefined> =>
  readFolded<ScopeCursor>(scopeCursorName(scope));

/** In the order of `scopes`. */
export async function loadScopeCursors(scopes: readonly string[]): Promise<(ScopeCursor | undefined)[]> {
  if (scopes.length < MANY_SCOPES) return Promise.all(scopes.map(loadScopeCursor));
  const cursors = await listFolded<ScopeCursor>(scopeCursorName(''));
  return scopes.map((scope) => cursors.get(scope));
}

export const updateScopeCursor = (scope: string, patch: ScopeCursorPatch): Promise<ScopeCursor> =>
  change(scope, (stored) => mergeScopeCursor(stored, patch));

/** Starts over. */
export const resetScopeCursor = (
  scope: string,
  streams: string,
  { reopen = false }: { readonly reopen?: boolean } = {},
): Promise<ScopeCursor> => change(scope, () => ({ ...newScopeCursor(streams), ...(reopen && { reopen }) }));

export async function clearScopeExhausted(scope: string): Promise<void> {
  await change(scope, (stored) => (stored?.exhausted ? { ...stored, exhausted: false } : stored));
}

/** Records that messages up to this second may be missing. */
export async function noteScopeHole(scope: string, untilSecs: number): Promise<void> {
  await change(scope, (stored) => stored && withHole(stored, untilSecs, nowSeconds()));
}

function change<Result extends ScopeCursor | undefined>(
  scope: string,
  move: (stored: ScopeCursor | undefined) => Result,
): Promise<Result> {
  const turn = (turns.get(scope) ?? Promise.resolve()).then(async () => {
    const stored = await loadScopeCursor(scope);
    // Scopes of single relays end with their URLs.
    const [, relay] = scope.split('|');
    if (relay) beforeReading.note(relay, scope, stored ?? newScopeCursor(''));
    const cursor = move(stored);
    if (cursor && cursor !== stored) await writeFolded(scopeCursorName(scope), cursor);
    return cursor;
  });
  turns.set(scope, turn);
  const leave = () => {
    if (turns.get(scope) === turn) turns.delete(scope);
  };
  turn.then(leave, leave);
  return turn;
}
