// The editions of a document that a device has merged. They show what was changed here and what elsewhere, even if the
// page was closed in between.
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { isAncestor, shortId } from '../documents/ancestry.ts';
import { applyEdits, changedValues, isSameValue, type SettingsValues } from './merge-settings.ts';
import type { Edition, EditionLog } from './stored-editions.ts';

const MAX_EDITIONS = 5;
/** A device that is online publishes a change within this time. So the edition may be older than the change. */
const PUBLISH_SECS = 60;
/** Enough for all editions in between, so that none of them is mistaken for a new one. */
const MAX_ANCESTORS = 200;

/**
 * An older build didn't know all current settings. They can't have been changed here, so they count as having their
 * defaults. The last edition is then merged again for its values of these settings.
 */
export function withNewSettings(log: EditionLog, defaults: SettingsValues): EditionLog {
  const [{ createdAt, id, values }] = log.editions;
  if (id === '' || Object.keys(defaults).every((field) => field in values)) return log;
  return {
    ...log,
    editions: [{ id: 'before', createdAt: createdAt - 1, values: { ...defaults, ...values } }],
    ancestors: knownIds(log).filter((known) => known !== shortId(id)),
  };
}

const isTakenIn = ({ editions, ancestors }: EditionLog, id: string): boolean =>
  isAncestor(ancestors, id) || editions.some((edition) => edition.id === id);

/** The beginnings of the ids of all editions in the log, newest first. */
export const knownIds = ({ editions, ancestors }: EditionLog): string[] => [
  ...editions.flatMap(({ id }) => (id ? [shortId(id)] : [])),
  ...ancestors,
];

/** Adds an edition written by this device. */
export const addOwnEdition = (log: EditionLog, edition: Edition): EditionLog => addEdition(log, edition, []);

/** Records when the user has changed settings on this device. Returns the same log if there is nothing new. */
export function noteChanges(log: EditionLog, current: SettingsValues, nowSecs: number): EditionLog {
  const known = log.changes ?? {};
  const changes = Object.fromEntries(
    Array.from(changedValues(log.editions[0].values, current), ([path, value]) => {
      const change = known[path];
      return [path, change && isSameValue(change.value, value) ? change : { value, atSecs: nowSecs }] as const;
    }),
  );
  return isSameValue(known, changes) ? log : { ...log, changes };
}

/**
 * Merges an edition into the current settings. Changes made here since the last edition are kept, and so are changes
 * made elsewhere at the same time; if both changed the same value, the later one wins. `undefined` when the edition adds
 * nothing.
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
  const shared = log.editions.find(({ id }) => (id ? isAncestor(ancestry, id) : isFirst));
  // Without a common ancestor, it is an old edition that some relay still has.
  if (!isNewer && !shared) return undefined;

  // Settings that are missing in the edition are unchanged.
  const values = { ...(shared ?? head).values, ...edition.values };
  const complete = { ...edition, values, own: Object.keys(edition.values) };
  const [earlier, later] = isNewer ? [head, complete] : [complete, head];
  const isNext = !shared || shared === head;
  const merged = isNext ? complete.values : applyEdits(shared.values, later.values, earlier.values);
  // Without a common ancestor, the editions in between are unknown, so the older ones are useless.
  const nextLog = shared ? addEdition(log, complete, ancestry) : newLog(complete, ancestry);
  const { changes } = log;
  const isOvertaken = (path: string) => (changes?.[path]?.atSecs ?? Infinity) + PUBLISH_SECS < edition.createdAt;
  return {
    log: { ...nextLog, ...(changes && { changes }) },
    values: applyEdits(head.values, current, merged, isOvertaken),
  };
}

const newLog = (edition: Edition, ancestry: readonly string[]): EditionLog => ({
  editions: [edition],
  ancestors: ancestry,
});

function addEdition(log: EditionLog, edition: Edition, ancestry: readonly string[]): EditionLog {
  // Keeps the settings from before the first edition, because another device may write a first edition at the same
  // time.
  const before = log.editions.filter((former, at) => former.id || at === 0);
  const [first = edition, ...others] = [edition, ...before]
    .toSorted((a, b) => newerFirst(asEvent(a), asEvent(b)))
    .slice(0, MAX_EDITIONS);
  const ids = [...before.flatMap(({ id }) => (id ? shortId(id) : [])), ...ancestry, ...log.ancestors];
  return { editions: [first, ...others], ancestors: [...new Set(ids)].slice(0, MAX_ANCESTORS) };
}

const asEvent = ({ id, createdAt }: Edition) => ({ id, created_at: createdAt });
