// The editions of a document that a device has taken in. They tell what was changed here and what elsewhere, also when
// the page was closed in between.
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { isAncestor, shortId } from '../documents/ancestry.ts';
import { applyEdits, type SettingsValues } from './merge-settings.ts';
import type { Edition, EditionLog } from './stored-editions.ts';

const MAX_EDITIONS = 5;
/** All that can lie between those, so that none of them is taken for a new one. */
const MAX_ANCESTORS = 200;

/**
 * An older build didn't know all settings of today. Nobody had changed those here, so they were as in `defaults`; and the
 * last edition is taken in once more for what it says of them.
 */
export function withNewSettings(log: EditionLog, defaults: SettingsValues): EditionLog {
  const [{ createdAt, id, values }] = log.editions;
  if (id === '' || Object.keys(defaults).every((field) => field in values)) return log;
  return {
    editions: [{ id: 'before', createdAt: createdAt - 1, values: { ...defaults, ...values } }],
    ancestors: knownIds(log).filter((known) => known !== shortId(id)),
  };
}

const isTakenIn = ({ editions, ancestors }: EditionLog, id: string): boolean =>
  isAncestor(ancestors, id) || editions.some((edition) => edition.id === id);

/** The beginnings of the ids of all that the log knows, the newest first. */
export const knownIds = ({ editions, ancestors }: EditionLog): string[] => [
  ...editions.flatMap(({ id }) => (id ? [shortId(id)] : [])),
  ...ancestors,
];

/** An edition that this device has written. */
export const addOwnEdition = (log: EditionLog, edition: Edition): EditionLog => addEdition(log, edition, []);

/**
 * The settings once an edition has been taken in. What was changed here since the last one stays, and so does what was
 * changed at the same time elsewhere; where both have changed one thing, the later edition counts. Nothing when the
 * edition has nothing to add.
 */
export function takeInEdition(
  log: EditionLog,
  edition: Edition,
  knownAncestry: readonly string[] | undefined,
  current: SettingsValues,
): { readonly log: EditionLog; readonly values: SettingsValues } | undefined {
  const [head] = log.editions;
  if (isTakenIn(log, edition.id)) return undefined;
  const isNewer = newerFirst(asEvent(edition), asEvent(head)) < 0;
  const ancestry = knownAncestry ?? [];
  const isFirst = knownAncestry?.length === 0;
  const shared = log.editions.find(({ id }) => (id ? isAncestor(ancestry, id) : head.id && isFirst));
  // Without a common ancestor it is an old one that some relay still has.
  if (!isNewer && !shared) return undefined;

  // Settings that the edition doesn't hold are as they were.
  const values = { ...(shared ?? head).values, ...edition.values };
  const complete = { ...edition, values, own: Object.keys(edition.values) };
  const [earlier, later] = isNewer ? [head, complete] : [complete, head];
  const isNext = !shared || shared === head;
  const merged = isNext ? complete.values : applyEdits(shared.values, later.values, earlier.values);
  // Without a common ancestor the editions in between are unknown, and the older ones say nothing any more.
  const nextLog = shared ? addEdition(log, complete, ancestry) : newLog(complete, ancestry);
  return { log: nextLog, values: applyEdits(head.values, current, merged) };
}

const newLog = (edition: Edition, ancestry: readonly string[]): EditionLog => ({
  editions: [edition],
  ancestors: ancestry,
});

function addEdition(log: EditionLog, edition: Edition, ancestry: readonly string[]): EditionLog {
  // The settings from before the first edition stay beside it: another device may make its own at the same time.
  const before = log.editions.filter((former, at) => former.id || at === 0);
  const [first = edition, ...others] = [edition, ...before]
    .toSorted((a, b) => newerFirst(asEvent(a), asEvent(b)))
    .slice(0, MAX_EDITIONS);
  const ids = [...before.flatMap(({ id }) => (id ? shortId(id) : [])), ...ancestry, ...log.ancestors];
  return { editions: [first, ...others], ancestors: [...new Set(ids)].slice(0, MAX_ANCESTORS) };
}

const asEvent = ({ id, createdAt }: Edition) => ({ id, created_at: createdAt });
