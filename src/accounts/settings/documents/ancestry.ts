// Each edition of a document names those that its writer knew. So a device can tell a change that was taken back from
// one that the writer had not seen.
import type { SettingsDocVersion } from './read-settings-doc.ts';

const MAX_ANCESTORS = 32;
const ID_CHARS = 16;

/** The beginning of an id is enough to tell editions apart. */
export const shortId = (eventId: string): string => eventId.slice(0, ID_CHARS);

export const isAncestor = (ids: readonly string[], eventId: string): boolean => ids.includes(shortId(eventId));

/** What the writer of an edition knew: none, when it is the first one. Nobody can tell when an older build wrote it. */
export const ancestryOf = ({ doc: { builtOn }, event }: SettingsDocVersion): readonly string[] | undefined =>
  builtOn?.at === event.created_at ? builtOn.ids : undefined;

/** What the writer of the next edition knows: these, and what `others` names. */
export const nextAncestry = (editions: readonly SettingsDocVersion[], others: readonly string[]): string[] =>
  [
    ...new Set([
      ...editions.map(({ event }) => shortId(event.id)),
      ...others,
      ...editions.flatMap((edition) => ancestryOf(edition) ?? []),
    ]),
  ].slice(0, MAX_ANCESTORS);
