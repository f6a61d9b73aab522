// Each edition of a document names those that its writer knew. So a device can distinguish a change that was undone
// from one that the writer hadn't seen.
import type { SettingsDocVersion } from './read-settings-doc.ts';

const MAX_ANCESTORS = 32;
const ID_CHARS = 16;

/** The beginning of an id is enough to identify an edition. */
export const shortId = (eventId: string): string => eventId.slice(0, ID_CHARS);

export const isAncestor = (ids: readonly string[], eventId: string): boolean => ids.includes(shortId(eventId));

/** The editions that the writer knew; empty for the first edition, undefined when an older build wrote it. */
export const ancestryOf = ({ doc: { builtOn }, event }: SettingsDocVersion): readonly string[] | undefined =>
  builtOn?.at === event.created_at ? builtOn.ids : undefined;

/** The editions to name in the next one: these, those they name, and `others`. */
export const nextAncestry = (editions: readonly SettingsDocVersion[], others: readonly string[]): string[] =>
  [
    ...new Set([
      ...editions.map(({ event }) => shortId(event.id)),
      ...others,
      ...editions.flatMap((edition) => ancestryOf(edition) ?? []),
    ]),
  ].slice(0, MAX_ANCESTORS);
