import { scopeCursorName } from '#src/core/names/kv-prefixes.ts';
import { ReadPositions } from '#src/core/relay/read-positions.ts';
import type { ScopeCursor } from './scope-cursor.ts';

/** By a channel's id, or the name of anything else with its own history. For single relays, followed by their URL. */
export const scopeCursors = new ReadPositions<ScopeCursor>({
  nameOf: scopeCursorName,
  newestOf: ({ newest }) => newest,
});

export const loadScopeCursor = (scope: string): Promise<ScopeCursor | undefined> => scopeCursors.load(scope);

export async function clearScopeExhausted(scope: string): Promise<void> {
  await scopeCursors.change(scope, (stored) => (stored?.exhausted ? { ...stored, exhausted: false } : stored));
}
