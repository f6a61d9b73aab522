import type { Rumor } from '#src/core/contracts/events.ts';
import { parseThemeEvent, type ThemeDefinition } from './theme-event.ts';

/** A theme of the account's library, with its event. */
export interface UserTheme extends ThemeDefinition {
  readonly event: Rumor;
}

/** The newest edition of each theme. Newest first. */
export function foldUserThemes(events: readonly Rumor[]): UserTheme[] {
  const newest = new Map<string, Rumor>();
  for (const event of events) {
    const key = event.tags.find(([name]) => name === 'd')?.[1] ?? event.id;
    const known = newest.get(key);
    if (!known || event.created_at > known.created_at) newest.set(key, event);
  }
  return [...newest.values()]
    .toSorted((one, other) => other.created_at - one.created_at)
    .flatMap((event) => {
      const theme = parseThemeEvent(event);
      return theme ? [{ ...theme, event }] : [];
    });
}
