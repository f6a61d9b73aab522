// Records what the user has changed in a list. A silent relay, or another device that is writing at the same time, can
// have an edition without the change, whether older or newer. So the change is stored separately from the edition that
// contains it and can be applied again.
import { replaceEqualDeep } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import { isNewerReplaceable, type Edition } from './editions.ts';
import type { ListTag } from './list-tags.ts';

/** The public and the private part of a list. */
export interface ListTags {
  readonly publicTags: readonly (readonly string[])[];
  readonly privateTags: readonly ListTag[];
}

export interface Change {
  readonly items: readonly ChangedItem[];
  /** The keys of all items in order; absent if new items were only appended. */
  readonly order?: readonly string[];
}

export interface ChangedItem {
  readonly key: string;
  /** The new tag; absent if the item was removed. */
  readonly tag?: ListTag;
  readonly isPrivate?: boolean;
  /** The previous tag; absent if the item is new. */
  readonly former?: ListTag;
}

/** All changes made on this device that may still be missing in an edition from elsewhere. */
export interface MadeChange extends Change {
  /**
   * Stored in the edition and in all that are based on it. Marks are public and reveal how many devices write a list,
   * so there is none if timestamps are sufficient, which is when no relay was silent.
   */
  readonly mark?: string;
  /** Marks of editions that only contain earlier parts of the change. */
  readonly formerMarks?: readonly string[];
  /** When the last part was made, or when it first reached a relay. */
  readonly madeSecs: number;
  /** Only later editions can lack the change. If absent, any edition can, because no list was known. */
  readonly base?: Edition | undefined;
  /** No relay was silent, so only a device that was writing at the same moment can have missed the change. */
  readonly isSeen?: boolean;
  /** The change is still in the outbox, and no relay has it. */
  readonly isUnsent?: boolean;
}

const MARKS_TAG = 'changes';
/** One per device. */
const MAX_MARKS = 20;
/** Tags that describe the edition, not the list. */
const EDITION_TAGS: readonly unknown[] = ['client', 'published_at', MARKS_TAG];
/** By tag name, how many fields identify an item; two unless given here. */
const KEY_FIELDS: Readonly<Record<string, number>> = { alt: 1, group: 3 };

export function changeBetween(before: ListTags, after: ListTags): Change | undefined {
  const [old, current] = [itemsOf(before), itemsOf(after)];
  const items: ChangedItem[] = [...old.values()]
    .filter(({ key }) => !current.has(key))
    .map(({ key, tag: former }) => ({ key, former }));
  for (const item of current.values()) {
    const former = old.get(item.key);
    if (!isSame(former, item)) items.push({ ...item, ...(former && { former: former.tag }) });
  }

  const order = [...current.keys()];
  const appended = [...[...old.keys()].filter((key) => current.has(key)), ...order.filter((key) => !old.has(key))];
  const isReordered = !isSame(order, appended);
  return items.length > 0 || isReordered ? { items, ...(isReordered && { order }) } : undefined;
}

export function makeChange(list: ListTags, { items, order }: Change): ListTags {
  const changed = new Set(items.map(({ key }) => key));
  const next = <Tag extends ListTag>(tags: readonly Tag[], isPrivate: boolean): Tag[] => {
    const own = items.flatMap((item) => (item.tag && item.isPrivate === isPrivate ? [item.tag as Tag] : []));
    const all = [...tags.filter((tag) => isEditionTag(tag) || !changed.has(keyOf(tag))), ...own];
    if (!order) return all;
    const place = (tag: Tag) => (order.includes(keyOf(tag)) ? order.indexOf(keyOf(tag)) : order.length);
    return all.toSorted((a, b) => place(a) - place(b));
  };
  return { publicTags: next(list.publicTags, false), privateTags: next(list.privateTags, true) };
}

/** Combines two successive changes. */
export function joinChanges(first: Change, { items, order = first.order }: Change): Change {
  const byKey = new Map(first.items.map((item) => [item.key, item]));
  for (const { former, ...item } of items) {
    const known = byKey.get(item.key);
    const oldest = known ? known.former : former;
    byKey.set(item.key, { ...item, ...(oldest && { former: oldest }) });
  }
  return { items: [...byKey.values()], ...(order && { order }) };
}

/** The part of a change that is still in a list which was made with it. The rest was changed again elsewhere. */
export function stillIn(list: ListTags, { items, order }: Change): Change {
  const current = itemsOf(list);
  return { items: items.filter(({ key, tag }) => isSame(current.get(key)?.tag, tag)), ...(order && { order }) };
}

/**
 * The part of a change that is missing in a list which was made without it. Items that were also changed there stay as
 * they are.
 */
export function lackingIn(list: ListTags, { isUnsent, items, order }: MadeChange): Change {
  const current = itemsOf(list);
  return {
    items: items.filter(({ former, key }) => isSame(current.get(key)?.tag, former)),
    // Otherwise two devices could keep reordering the list forever.
    ...(isUnsent && order && { order }),
  };
}

/** Adds the items that only another edition has, unless the change has removed them. */
export function addMissing(list: ListTags, other: ListTags, { items }: Change): ListTags {
  const known = new Set([...itemsOf(list).keys(), ...items.map(({ key }) => key)]);
  const isMissing = (tag: ListTag) => !isEditionTag(tag) && !known.has(keyOf(tag));
  return {
    publicTags: [...list.publicTags, ...other.publicTags.filter(isMissing)],
    privateTags: [...list.privateTags, ...other.privateTags.filter(isMissing)],
  };
}

/**
 * The tags of an edition that is based on `newest` and contains the change with this mark. `former` is the mark that it
 * replaces.
 */
export function withMark(
  tags: ListTags['publicTags'],
  newest: Pick<Rumor, 'tags'> | undefined,
  mark: string | undefined,
  former?: string,
): ListTags['publicTags'] {
  const others = (newest ? marksOf(newest) : []).filter((other) => other !== mark && other !== former);
  const marks = [...others, ...(mark ? [mark] : [])].slice(-MAX_MARKS);
  const rest = tags.filter(([name]) => name !== MARKS_TAG);
  return marks.length > 0 ? [...rest, [MARKS_TAG, ...marks]] : rest;
}

export type CatchUp<Event extends Rumor> =
  /** The newest edition was made without the change. */
  | { readonly type: 'make-again' }
  /** The newest edition was made without this older one. */
  | { readonly type: 'add-missing'; readonly older: Event };

/** What the newest of these editions still lacks. They must be sorted newest first. */
export function planCatchUp<Event extends Rumor>(
  made: Omit<MadeChange, keyof Change>,
  [newest, ...others]: readonly Event[],
): CatchUp<Event> | undefined {
  const { base, formerMarks = [], mark } = made;
  if (!newest || !isNewerReplaceable(newest, base)) return undefined;
  if (!mark) return isWrittenMeanwhile(newest, made) ? { type: 'make-again' } : undefined;
  if (!marksOf(newest).includes(mark)) return { type: 'make-again' };
  // This device's own editions in between are part of the newest one. What that lacks of them was removed later.
  const known = new Set([mark, ...formerMarks]);
  const older = others.find(
    (event) => isNewerReplaceable(event, base) && !marksOf(event).some((other) => known.has(other)),
  );
  return older && { type: 'add-missing', older };
}

/** The longest time between another device's reading of the list and the timestamp of its next edition. */
const READING_SECS = 10;

/** Whether the edition's writer can't have seen the change yet, let alone undone it. */
const isWrittenMeanwhile = (
  { created_at }: Edition,
  { base, isUnsent = false, madeSecs }: Omit<MadeChange, keyof Change>,
): boolean => isUnsent || created_at <= Math.max(base?.created_at ?? 0, madeSecs) + READING_SECS;

/** How long another device takes to read the list, sign the edition and publish it. */
const WRITING_SECS = 60;

/**
 * Whether no device can have missed the change any more. From then on only its mark matters, because the next change
 * replaces it.
 */
export const hasReachedAll = ({ isSeen = false, isUnsent = false, madeSecs }: MadeChange, nowSecs: number): boolean =>
  isSeen && !isUnsent && nowSecs - madeSecs > WRITING_SECS;

/**
 * Whether an earlier edition could still replace the change. It can't once an edition with the change has a later
 * timestamp than the change.
 */
export const isStillAtRisk = ({ madeSecs }: MadeChange, newest: Edition): boolean => newest.created_at <= madeSecs;

/** Whether an edition contains the change or is based on one that does. */
export const holdsChange = (event: Rumor, { base, mark }: MadeChange): boolean =>
  mark ? marksOf(event).includes(mark) : event.id === base?.id;

const marksOf = ({ tags }: Pick<Rumor, 'tags'>): readonly string[] =>
  tags.find(([name]) => name === MARKS_TAG)?.slice(1) ?? [];

type Item = Required<Omit<ChangedItem, 'former'>>;

/** By key; the first item with a key wins. */
function itemsOf({ publicTags, privateTags }: ListTags): ReadonlyMap<string, Item> {
  const items = new Map<string, Item>();
  const add = (tag: ListTag, isPrivate: boolean) => {
    const key = keyOf(tag);
    if (!isEditionTag(tag) && !items.has(key)) items.set(key, { key, tag, isPrivate });
  };
  for (const tag of publicTags) add(tag, false);
  for (const tag of privateTags) add(tag, true);
  return items;
}

const isEditionTag = ([name]: ListTag): boolean => EDITION_TAGS.includes(name);
const keyOf = (tag: ListTag): string => JSON.stringify(tag.slice(0, KEY_FIELDS[String(tag[0])] ?? 2));
const isSame = (a: unknown, b: unknown): boolean => replaceEqualDeep(a, b) === a;
