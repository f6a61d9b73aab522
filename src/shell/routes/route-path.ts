// Converts between paths and routes, which are places in the app as objects. Both directions are defined here, so that
// every link can be opened again:
//   /c/<community>[/<pane> | /<channel> + focus]        /c/<community>/dialogs/<dialog>[/<source> + focus]
//   /dm[/<peer>,<peer>… + message]                      /s/<relay>[/<pane> | /<group> + focus]
// where the focus is [/t/<thread root>][/m/<message>]. All other pages are a single word, or a word and an id.
import { decodeRelayFromRoute, encodeRelayForRoute } from '#src/core/config/relay-url.ts';
import { isHex64, type RelayUrl } from '#src/core/contracts/ids.ts';
import { safeNpubEncode, toHexPubkey } from '#src/core/nostr/nip19.ts';
import { isServerPane, isTavrinePane, type ServerPane, type TavrinePane } from './panes.ts';

/** An open thread, and a message to scroll to. */
export interface RouteFocus {
  readonly threadRoot?: string;
  readonly messageId?: string;
}

/** `pane` and `channelId` are mutually exclusive; if both are set, the path contains the pane. */
export interface TavrineRoute extends RouteFocus {
  readonly kind: 'tavrine';
  readonly communityId: string;
  readonly pane?: TavrinePane;
  /** Only valid with the pane "dialogs". */
  readonly dialogId?: string;
  /** The channel of a dialog's thread. Requires a thread root. */
  readonly dialogSource?: string;
  readonly channelId?: string;
}

export interface DmRoute {
  readonly kind: 'dm';
  /** One or more people separated by ",", each as hex, npub or nprofile. */
  readonly peer?: string;
  readonly messageId?: string;
}

/** A group on a relay. `pane` and `groupId` are mutually exclusive. */
export interface Nip29Route extends RouteFocus {
  readonly kind: 'nip29';
  readonly relayUrl: RelayUrl;
  readonly pane?: ServerPane;
  readonly groupId?: string;
}

export type AppRoute = TavrineRoute | DmRoute | Nip29Route;

/** Null for any path that isn't a conversation, including malformed ones. */
export function parseRoutePath(path: string): AppRoute | null {
  const [family, ...segments] = path.split('/').filter(Boolean);
  try {
    if (family === 'c') return parseTavrine(segments);
    if (family === 'dm' || family === 'dms') return parseDm(segments);
    if (family === 's') return parseNip29(segments);
    return null;
  } catch (error) {
    if (error instanceof URIError) return null;
    throw error;
  }
}

/** Pages whose path is a single word. */
const WORDS = [
  'welcome',
  'join',
  'discover',
  'notifications',
  'invites',
  'settings',
  'share',
  'mesh',
  'changelog',
  'downloads',
  'privacy',
  'terms',
  'support',
  'remoteloginsuccess',
  'create',
  'kit',
] as const;
/** Pages whose path is a word followed by an id. */
const WORDS_WITH_ID = ['invite', 'gift'] as const;

/** The target of a path: a conversation or another page. */
export type PageAddress =
  | AppRoute
  | { readonly kind: (typeof WORDS)[number] | 'home' | 'former-dms' | 'discord-import' }
  | { readonly kind: 'community-history'; readonly communityId: string }
  /** `user` is a person or a published event. */
  | { readonly kind: (typeof WORDS_WITH_ID)[number] | 'user'; readonly id: string };

/** Null if there is no such page. Words are case-insensitive. */
export function parsePageAddress(path: string): PageAddress | null {
  const [first = '', ...rest] = path.split('/').filter(Boolean);
  const word = first.toLowerCase();
  const [id, ...more] = rest;
  if (!word) return { kind: 'home' };
  if (word === 'dms') return { kind: 'former-dms' };
  if (word === 'import' && id?.toLowerCase() === 'discord' && more.length === 0) return { kind: 'discord-import' };
  if (word === 'c' && id && more.length === 1 && more[0]?.toLowerCase() === 'history') {
    return { kind: 'community-history', communityId: decodeLoosely(id) };
  }
  const route = parseRoutePath([word, ...rest].join('/'));
  if (route) return route;
  if (id === undefined) {
    const kind = WORDS.find((name) => name === word);
    return kind ? { kind } : { kind: 'user', id: decodeLoosely(first) };
  }
  const kind = WORDS_WITH_ID.find((name) => name === word);
  return kind && more.length === 0 ? { kind, id: decodeLoosely(id) } : null;
}

/** A typed path may contain an invalid "%". */
function decodeLoosely(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export function buildRoutePath(route: AppRoute): string {
  switch (route.kind) {
    case 'tavrine': {
      const base = `/c/${encodeSegment(route.communityId)}`;
      if (route.pane === 'dialogs' && route.dialogId) {
        const dialog = `${base}/dialogs/${encodeSegment(route.dialogId)}`;
        return route.dialogSource ? target(dialog, route.dialogSource, route) : dialog;
      }
      if (route.pane) return `${base}/${route.pane}`;
      return route.channelId ? target(base, route.channelId, route) : base;
    }
    case 'dm':
      if (!route.peer) return '/dm';
      return appendThreadMessage(`/dm/${encodePeerList(route.peer)}`, { messageId: route.messageId });
    case 'nip29': {
      const base = `/s/${encodeRelayForRoute(route.relayUrl)}`;
      if (route.pane) return `${base}/${route.pane}`;
      return route.groupId ? target(base, route.groupId, route) : base;
    }
  }
}

/** People are always written as npubs, whatever form the route contained. */
function encodePeerList(peer: string): string {
  return peer
    .split(',')
    .map((item) => safeNpubEncode(toHexPubkey(item) ?? '') ?? encodeSegment(item))
    .join(',');
}

function appendThreadMessage(path: string, { threadRoot, messageId }: RouteFocus): string {
  const thread = threadRoot ? `/t/${encodeSegment(threadRoot)}` : '';
  const message = messageId ? `/m/${encodeSegment(messageId)}` : '';
  return path + thread + message;
}

/** Parses the segments after a channel, group or peer; null if they are invalid. */
function parseThreadMessageTail(segments: readonly string[]): RouteFocus | null {
  const [keyword, first = '', secondKeyword, second = ''] = segments;
  try {
    if (segments.length === 0) return {};
    if (segments.length === 2 && keyword === 't') return { threadRoot: decodeURIComponent(first) };
    if (segments.length === 2 && keyword === 'm') return { messageId: decodeURIComponent(first) };
    if (segments.length === 4 && keyword === 't' && secondKeyword === 'm') {
      return { threadRoot: decodeURIComponent(first), messageId: decodeURIComponent(second) };
    }
    return null;
  } catch {
    return null;
  }
}

/** Ids from malicious events may contain a lone surrogate, for which the encoder throws. */
const encodeSegment = (text: string): string => encodeURIComponent(text.replace(/\p{Surrogate}/gu, '\uFFFD'));

const target = (base: string, id: string, focus: RouteFocus): string =>
  appendThreadMessage(`${base}/${encodeSegment(id)}`, focus);

function parseTavrine([community, place, ...rest]: readonly string[]): TavrineRoute | null {
  if (community === undefined) return null;
  const route = { kind: 'tavrine', communityId: decodeURIComponent(community) } as const;
  if (place === undefined) return route;
  const name = decodeURIComponent(place);
  const [dialogId, source, ...dialogTail] = rest;
  if (name === 'dialogs' && isHex64(dialogId)) {
    const dialog = { ...route, pane: 'dialogs', dialogId } as const;
    if (source === undefined) return dialog;
    const focus = parseThreadMessageTail(dialogTail);
    return focus?.threadRoot ? { ...dialog, dialogSource: decodeURIComponent(source), ...focus } : null;
  }
  if (rest.length === 0 && isTavrinePane(name)) return { ...route, pane: name };
  const focus = parseThreadMessageTail(rest);
  return focus && { ...route, channelId: name, ...focus };
}

function parseDm([peers, ...tail]: readonly string[]): DmRoute | null {
  if (peers === undefined) return { kind: 'dm' };
  const focus = parseThreadMessageTail(tail);
  if (!focus || focus.threadRoot !== undefined) return null;
  return { kind: 'dm', peer: peers.split(',').map(decodeURIComponent).join(','), ...focus };
}

function parseNip29([relay, place, ...tail]: readonly string[]): Nip29Route | null {
  const relayUrl = relay === undefined ? undefined : decodeRelayFromRoute(relay);
  if (!relayUrl) return null;
  if (place === undefined) return { kind: 'nip29', relayUrl };
  const name = decodeURIComponent(place);
  if (tail.length === 0 && isServerPane(name)) return { kind: 'nip29', relayUrl, pane: name };
  const focus = parseThreadMessageTail(tail);
  return focus && { kind: 'nip29', relayUrl, groupId: name, ...focus };
}
