import { scopeCursorName } from '#src/core/names/kv-prefixes.ts';
import { BeforeReading } from '#src/core/relay/before-reading.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { newScopeCursor, type ScopeCursor } from './scope-cursor.ts';

/** The last pending change of each scope. */
const turns = new Map<string, Promise<unknown>>();

const beforeReading = new BeforeReading<ScopeCursor>('scopes', (scope, cursor) =>
  changeScopeCursor(scope, () => cursor),
);

/** `scope`: a channel's id, or the name of anything else with its own history. */
export const loadScopeCursor = (scope: string): Promise<ScopeCursor | undefined> =>
  readFolded<ScopeCursor>(scopeCursorName(scope));

export async function clearScopeExhausted(scope: string): Promise<void> {
  await changeScopeCursor(scope, (stored) => (stored?.exhausted ? { ...stored, exhausted: false } : stored));
}

export function changeScopeCursor<Result extends ScopeCursor | undefined>(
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
