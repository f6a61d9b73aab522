import { expect, test, vi } from 'vitest';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { buildRouteBasePath, buildShareUrl, shortcutTargetRoute, stripRouteMessage } from './route-functions.ts';
import { buildRoutePath, parsePageAddress, parseRoutePath, type AppRoute, type PageAddress } from './route-path.ts';

const HEX = 'ab'.repeat(32);
const KEY = '3bf0c63fcb93463407af97a5e5ee64fa883d107ef9e558472c4eb9aaaefa459d';
const NPUB = 'npub180cvv07tjdrrgpa0j7j7tmnyl2yr6yr7l8j4s3evf6u64th6gkwsyjh6w6';
const relayUrl = 'ws://relay.example:81' as RelayUrl;
const RELAY = '/s/ws%3Arelay.example%3A81';
const community = { kind: 'tavrine', communityId: 'X' } as const;
const dialog = { ...community, pane: 'dialogs', dialogId: HEX } as const;
const server = { kind: 'nip29', relayUrl } as const;

test.each<[string, AppRoute]>([
  ['/c/X', community],
  ['/c/X/all', { ...community, pane: 'all' }],
  ['/c/X/all/t/R', { ...community, channelId: 'all', threadRoot: 'R' }],
  ['/c/X/members2', { ...community, channelId: 'members2' }],
  ['/c/X/C/m/M', { ...community, channelId: 'C', messageId: 'M' }],
  ['/c/X/C/t/R/m/M', { ...community, channelId: 'C', threadRoot: 'R', messageId: 'M' }],
  ['/c/a%2Fb/%C3%A9', { ...community, communityId: 'a/b', channelId: 'é' }],
  ['/c/X/dialogs', { ...community, pane: 'dialogs' }],
  [`/c/X/dialogs/${HEX}`, dialog],
  [`/c/X/dialogs/${HEX}/S/t/R/m/M`, { ...dialog, dialogSource: 'S', threadRoot: 'R', messageId: 'M' }],
  ['/dm', { kind: 'dm' }],
  [`/dm/${NPUB}/m/M`, { kind: 'dm', peer: NPUB, messageId: 'M' }],
  [`/dm/${NPUB},other%20one`, { kind: 'dm', peer: `${NPUB},other one` }],
  [RELAY, server],
  [`${RELAY}/inbox`, { ...server, pane: 'inbox' }],
  [`${RELAY}/inbox/t/R`, { ...server, groupId: 'inbox', threadRoot: 'R' }],
  [`${RELAY}/G`, { ...server, groupId: 'G' }],
])('parseRoutePath and buildRoutePath convert %s back and forth', (path, route) => {
  expect(parseRoutePath(path)).toEqual(route);
  expect(buildRoutePath(route)).toBe(path);
});

test.each([
  [''],
  ['/'],
  ['/c'],
  ['/s'],
  ['/settings'],
  ['/c/X/C/t'],
  ['/c/X/C/x/y'],
  ['/c/X/C/m/M/t/R'],
  ['/c/X/C/t/R/m/M/x'],
  ['/c/X/dialogs/abc'],
  [`/c/X/dialogs/${HEX.toUpperCase()}`],
  [`/c/X/dialogs/${HEX}/S`],
  [`/c/X/dialogs/${HEX}/S/m/M`],
  ['/dm/P/t/R'],
  ['/s/https%3A%2F%2Fa.example'],
  ['/c/%zz'],
  ['/c/X/C/t/%E0%A4'],
  ['/dm/%'],
  ['/s/%'],
])('parseRoutePath returns null for %s', (path) => expect(parseRoutePath(path)).toBeNull());

test.each<[string, string, AppRoute]>([
  ['a pane instead of its channel', '/c/X/members', { ...community, pane: 'members', channelId: 'C', messageId: 'M' }],
  [
    'public keys of any form as npubs',
    `/dm/${NPUB},${NPUB}/m/M`,
    { kind: 'dm', peer: `${KEY.toUpperCase()},${NPUB}`, messageId: 'M' },
  ],
  ['a replacement character for an invalid one', '/c/X/%EF%BF%BD', { ...community, channelId: '\uD800' }],
  ['no thread without a channel', '/c/X', { ...community, threadRoot: 'R' }],
])('buildRoutePath writes %s', (_, path, route) => expect(buildRoutePath(route)).toBe(path));

test('shortcutTargetRoute returns the canonical path of a conversation, and null for other pages', () => {
  const paths = [`//dms/${KEY}/`, '/c/X//C', `${RELAY}/G`, '/c/X/all', '/dm', '/nowhere'];
  expect(paths.map(shortcutTargetRoute)).toEqual([`/dm/${NPUB}`, '/c/X/C', `${RELAY}/G`, null, null, null]);
});

test('buildRouteBasePath drops the thread and the message, stripRouteMessage only the message', () => {
  const route = { ...dialog, dialogSource: 'S', threadRoot: 'R', messageId: 'M' };
  expect(buildRouteBasePath(route)).toBe(`/c/X/dialogs/${HEX}`);
  expect(buildRoutePath(stripRouteMessage(route))).toBe(`/c/X/dialogs/${HEX}/S/t/R`);
  expect(buildRouteBasePath({ kind: 'dm', peer: NPUB, messageId: 'M' })).toBe(`/dm/${NPUB}`);
});

test('buildShareUrl uses the public origin inside the phone shell', () => {
  vi.stubGlobal('location', { origin: 'https://here.example' });
  expect(buildShareUrl(community)).toBe('https://here.example/c/X');
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true });
  expect(buildShareUrl(community)).toBe('https://ostrel.example/c/X');
  vi.unstubAllGlobals();
});

test.each<[string, PageAddress | null]>([
  ['/', { kind: 'home' }],
  ['/DM/', { kind: 'dm' }],
  ['/dms/abc', { kind: 'former-dms' }],
  ['/c/X/C', { ...community, channelId: 'C' }],
  ['/c/X/history', { kind: 'community-history', communityId: 'X' }],
  ['/Settings', { kind: 'settings' }],
  ['/invite/NADDR1foo', { kind: 'invite', id: 'NADDR1foo' }],
  ['/npub1x', { kind: 'user', id: 'npub1x' }],
  ['/100%', { kind: 'user', id: '100%' }],
  ['/import/discord', { kind: 'discord-import' }],
  ['/settings/x', null],
  ['/invite/a/b', null],
  ['/c/X/C/x/y', null],
])('parsePageAddress finds the page of %s', (path, page) => expect(parsePageAddress(path)).toEqual(page));
