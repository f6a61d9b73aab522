// The relay groups that an account has joined, and the servers on its navigation rail (NIP-51). Both can be public or
// private.
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import { valuesOf, type ListTag } from '../own/list-tags.ts';

export const GROUP_LIST_KIND = 10_009;

/**
 * A group is identified by its id together with its relay; the same id on two relays means two
 * groups.
 */
export interface GroupRef {
  readonly id: string;
  readonly relay: string;
}

export interface GroupList {
  readonly groups: readonly GroupRef[];
  /** As written in the list. */
  readonly servers: readonly string[];
}

export type GroupListAction =
  | { readonly type: 'add-group'; readonly ref: GroupRef }
  | { readonly type: 'remove-group'; readonly ref: GroupRef }
  | { readonly type: 'add-server'; readonly url: string }
  | { readonly type: 'remove-server'; readonly url: string }
  | { readonly type: 'reorder-servers'; readonly urls: readonly string[] };

/**
 * Skips group tags without an id or a relay. Only exact repeats are dropped, so two spellings of
 * one address both stay.
 */
export function parseGroupListTags(tags: readonly ListTag[]): GroupList {
  const groups: GroupRef[] = [];
  for (const [name, id, relay] of tags) {
    if (name !== 'group' || !isText(id) || !isText(relay)) continue;
    const ref = { id, relay };
    if (!groups.some((other) => other.id === id && other.relay === relay)) groups.push(ref);
  }
  return { groups, servers: [...new Set(valuesOf(tags, 'r'))] };
}

export function applyGroupListAction(list: GroupList, action: GroupListAction): GroupList {
  const { groups, servers } = list;
  switch (action.type) {
    case 'add-group': {
      const { ref } = action;
      // Adding a known group again takes out the old reference and appends the new one, so the
      // group moves to the end.
      return {
        groups: [...groups.filter((other) => !isSameGroup(other, ref)), ref],
        servers: withServer(servers, ref.relay),
      };
    }
    case 'remove-group':
      return { groups: groups.filter((other) => !isSameGroup(other, action.ref)), servers };
    case 'add-server':
      return { groups, servers: withServer(servers, action.url) };
    case 'remove-server': {
      // The groups have to go with their server, because namesServer would still find it through
      // them.
      const isOther = (url: string) => serverKey(url) !== serverKey(action.url);
      return { groups: groups.filter(({ relay }) => isOther(relay)), servers: servers.filter(isOther) };
    }
    case 'reorder-servers': {
      const wanted = action.urls.map(serverKey);
      // Servers that aren't wanted share the place after the last wanted one. With wanted [three,
      // two], two gets 1 and one gets 2; three isn't in the list and adds nothing. The sort is
      // stable, so servers of equal place keep their order.
      const place = (url: string) => (wanted.includes(serverKey(url)) ? wanted.indexOf(serverKey(url)) : wanted.length);
      return { groups, servers: servers.toSorted((a, b) => place(a) - place(b)) };
    }
  }
}

export interface SplitTags {
  readonly publicTags: readonly (readonly string[])[];
  readonly privateTags: readonly ListTag[];
}

/** Existing items stay public or private and keep their tags. Tags that aren't items are kept too. */
export function splitGroupListTags(
  { publicTags, privateTags }: SplitTags,
  next: GroupList,
  newItemsPrivate: boolean,
): SplitTags {
  const publicItems = itemsByKey(publicTags);
  const privateItems = itemsByKey(privateTags);
  // Tags that aren't items are carried over first. Items are added back only from the next list,
  // which is how removed ones disappear.
  const nextPublic = publicTags.filter((tag) => itemKey(tag) === undefined);
  const nextPrivate = privateTags.filter((tag) => itemKey(tag) === undefined);
  for (const tag of itemTags(next)) {
    const key = itemKey(tag) ?? '';
    // An item found in both parts stays in the public one only. The old tag is pushed instead of
    // the new one, so extra fields such as a group's title survive.
    const [known, knownPrivate] = [publicItems.get(key), privateItems.get(key)];
    if (known) nextPublic.push(known);
    else if (knownPrivate) nextPrivate.push(knownPrivate);
    else (newItemsPrivate ? nextPrivate : nextPublic).push(tag);
  }
  return { publicTags: nextPublic, privateTags: nextPrivate };
}

export const namesServer = ({ groups, servers }: GroupList, url: string): boolean =>
  [...servers, ...groups.map(({ relay }) => relay)].some((server) => serverKey(server) === serverKey(url));

/** Equal for different spellings of one server's address. */
export const serverKey = (url: string): string => normalizeRelayUrl(url) ?? url;

/**
 * A new server is appended in normalized form; a list that already names it in another spelling is
 * returned as it is.
 */
const withServer = (servers: readonly string[], url: string): readonly string[] =>
  servers.some((server) => serverKey(server) === serverKey(url)) ? servers : [...servers, serverKey(url)];

const isSameGroup = (a: GroupRef, b: GroupRef): boolean => a.id === b.id && serverKey(a.relay) === serverKey(b.relay);

const itemTags = ({ groups, servers }: GroupList): string[][] => [
  ...servers.map((url) => ['r', url]),
  ...groups.map(({ id, relay }) => ['group', id, relay]),
];

/**
 * Uses the addresses exactly as written, like the parsed lists, so an unchanged item finds its old
 * tag. The NUL separator keeps id and relay from running together.
 */
function itemKey([name, first, second]: ListTag): string | undefined {
  if (name === 'group') return isText(first) && isText(second) ? `g\0${first}\0${second}` : undefined;
  return name === 'r' && isText(first) ? `r\0${first}` : undefined;
}

/**
 * The first tag wins for a repeated key.
 */
function itemsByKey<Tag extends ListTag>(tags: readonly Tag[]): ReadonlyMap<string, Tag> {
  const items = new Map<string, Tag>();
  for (const tag of tags) {
    const key = itemKey(tag);
    if (key !== undefined && !items.has(key)) items.set(key, tag);
  }
  return items;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
