import { expect, test } from 'vitest';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { presentPath } from './use-legacy-focus-params.ts';

const channel: AppRoute = { kind: 'tavrine', communityId: 'c1', channelId: 'h1' };

test.each<[string, AppRoute, string, string | undefined]>([
  ['no focus', channel, '?x=1', undefined],
  ['a message', channel, '?m=m1&x=1', '/c/c1/h1/m/m1?x=1#end'],
  ['a message in a thread', channel, '?thread=t1&m=m1', '/c/c1/h1/t/t1/m/m1#end'],
  ['a thread in a private chat, which has no threads', { kind: 'dm', peer: 'p' }, '?thread=t1&m=m1', '/dm/p/m/m1#end'],
])('presentPath converts an older link with %s', (_, route, search, path) =>
  expect(presentPath(route, search, '#end')).toBe(path),
);
