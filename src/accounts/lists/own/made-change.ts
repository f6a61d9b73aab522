// What a person has changed in a list. A silent relay, or another device that is writing just now, can have an edition
// without it, older or newer. So the change is kept apart from the edition that it went into and can be made again.
import { replaceEqualDeep } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import { isNewerReplaceable, type Edition } from './editions.ts';
import type { ListTag } from './list-tags.ts';

/** The two parts of a list. */
export interface ListTags {
  readonly publicTags: readonly (readonly string[])[];
  readonly privateTags: readonly ListTag[];
}

export interface Change {
  readonly items: readonly ChangedItem[];
  /** All items in their order, unless new ones have just come to the end. */
  readonly order?: readonly string[];
}

export interface ChangedItem {
  readonly key: string;
  /** As it has to be; without it the item was removed. */
  readonly tag?: ListTag;
  readonly isPrivate?: boolean;
  /** As it was before; without it the item is new. */
  readonly former?: ListTag;
}

/** All that was changed here and may still be missing in an edition from elsewhere. */
export interface MadeChange extends Change {
  /**
   * Is in the edition, and in all that are made from it. Marks are public and tell how many devices write a list. So there
   * is none where dates tell enough: when no relay was silent.
   */
  readonly mark?: string;
  /** Were in the editions with only the earlier parts. */
  readonly formerMarks?: readonly string[];
  /** When the last part was made, or when a relay first had it. */
  readonly madeSecs: number;
  /** Only later editions can lack the change; any can where no list was known. */
  readonly base?: Edition | undefined;
  /** No relay was silent: only a device that was writing at the same moment can have missed it. */
  readonly isSeen?: boolean;
  /** It waits in the outbox, and no relay has it. */
  readonly isUnsent?: boolean;
}

const MARKS_TAG = 'changes';
/** Each device needs one. */
const MAX_MARKS = 20;
/** What an edition says of itself. */
const EDITION_TAGS: readonly unknown[] = ['client', 'published_at', MARKS_TAG];
/** How many fields tell the items of one name apart; two unless it stands here. */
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

/** One change after the other, as one. */
export function joinChanges(first: Change, { items, order = first.order }: Change): Change {
  const byKey = new Map(first.items.map((item) => [item.key, item]));
  for (const { former, ...item } of items) {
    const known = byKey.get(item.key);
    const oldest = known ? known.former : former;
    byKey.set(item.key, { ...item, ...(oldest && { former: oldest }) });
  }
  return { items: [...byKey.values()], ...(order && { order }) };
}

/** What of a change a list still holds that was made with it: the rest has been changed again elsewhere. */
export function stillIn(list: ListTags, { items, order }: Change): Change {
  const current = itemsOf(list);
  return { items: items.filter(({ key, tag }) => isSame(current.get(key)?.tag, tag)), ...(order && { order }) };
}

/** What of a change a list lacks that was made without it. What has been changed there as well stays as it is there. */
export function lackingIn(list: ListTags, { isUnsent, items, order }: MadeChange): Change {
  const current = itemsOf(list);
  return {
    items: items.filter(({ former, key }) => isSame(current.get(key)?.tag, former)),
    // Two devices could go on for ever to put a list into their own order.
    ...(isUnsent && order && { order }),
  };
}

/** The list with the items that only another edition has, unless the change has removed them. */
export function addMissing(list: ListTags, other: ListTags, { items }: Change): ListTags {
  const known = new Set([...itemsOf(list).keys(), ...items.map(({ key }) => key)]);
  const isMissing = (tag: ListTag) => !isEditionTag(tag) && !known.has(keyOf(tag));
  return {
    publicTags: [...list.publicTags, ...other.publicTags.filter(isMissing)],
    privateTags: [...list.privateTags, ...other.privateTags.filter(isMissing)],
  };
}

/** The tags of an edition that is made from `newest` and holds the change with this mark, which replaces a former one. */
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

/** What the newest of these editions, which comes first, still lacks. */
export function planCatchUp<Event extends Rumor>(
  made: Omit<MadeChange, keyof Change>,
  [newest, ...others]: readonly Event[],
): CatchUp<Event> | undefined {
  const { base, formerMarks = [], mark } = made;
  if (!newest || !isNewerReplaceable(newest, base)) return undefined;
  if (!mark) return isWrittenMeanwhile(newest, made) ? { type: 'make-again' } : undefined;
  if (!marksOf(newest).includes(mark)) return { type: 'make-again' };
  // What this device has made itself on the way is in the newest one, and what that lacks of it was removed since.
  const known = new Set([mark, ...formerMarks]);
  const older = others.find(
    (event) => isNewerReplaceable(event, base) && !marksOf(event).some((other) => known.has(other)),
  );
  return older && { type: 'add-missing', older };
}

/** From the moment when another device reads the list until it dates its next edition. */
const READING_SECS = 10;

/** Its writer had no time to see the change, let alone to take it back. */
const isWrittenMeanwhile = (
  { created_at }: Edition,
  { base, isUnsent = false, madeSecs }: Omit<MadeChange, keyof Change>,
): boolean => isUnsent || created_at <= Math.max(base?.created_at ?? 0, madeSecs) + READING_SECS;

/** Another device reads the list, asks its signer and publishes. */
const WRITING_SECS = 60;

/** Whether no device can have missed the change any more. Only its mark still matters: the next one replaces it. */
export const isOver = ({ isSeen = false, isUnsent = false, madeSecs }: MadeChange, nowSecs: number): boolean =>
  isSeen && !isUnsent && nowSecs - madeSecs > WRITING_SECS;

/** Once an edition with a change in it is dated later than the change, no edition from before can replace it. */
export const isStillAtRisk = ({ madeSecs }: MadeChange, newest: Edition): boolean => newest.created_at <= madeSecs;

/** Whether an edition was made from the one with the change, or is that one. */
export const holdsChange = (event: Rumor, { base, mark }: MadeChange): boolean =>
  mark ? marksOf(event).includes(mark) : event.id === base?.id;

const marksOf = ({ tags }: Pick<Rumor, 'tags'>): readonly string[] =>
  tags.find(([name]) => name === MARKS_TAG)?.slice(1) ?? [];

type Item = Required<Omit<ChangedItem, 'former'>>;

/** By key; of two the first. */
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
