import { expect, test } from 'vitest';
import { matchRoute } from './match-route.ts';

const ROUTES = [
  '',
  ':user',
  'dm',
  'c/:id/:channel',
  'c/:id/history',
  'c/:id/:channel/t/:root',
  'c/:id/dialogs/:dialog',
].map((path) => ({ path }));

test.each([
  ['/', '', {}],
  ['/npub1x', ':user', { user: 'npub1x' }],
  ['/DM/', 'dm', {}],
  ['/c/1/2', 'c/:id/:channel', { id: '1', channel: '2' }],
  ['/c/1/history', 'c/:id/history', { id: '1' }],
  ['/c/1/dialogs/a%2Fb', 'c/:id/dialogs/:dialog', { id: '1', dialog: 'a/b' }],
  ['/c/1/2/t/100%', 'c/:id/:channel/t/:root', { id: '1', channel: '2', root: '100%' }],
  ['/c/1/2/x/3', undefined, undefined],
  ['/c//2', undefined, undefined],
])('%s leads to %s', (pathname, path, params) => {
  const match = matchRoute(ROUTES, pathname);
  expect([match?.route.path, match?.params]).toEqual([path, params]);
});
