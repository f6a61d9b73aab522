import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { planLauncherShortcuts } from './plan-launcher-shortcuts.ts';

const [ADA, BEN, CAI] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [Pubkey, Pubkey, Pubkey];
const pathOf = (...peers: Pubkey[]) => buildRoutePath({ kind: 'dm', peer: peers.join() });

test('planLauncherShortcuts returns users and named channels, the most recently used first', () => {
  const conversations = [{ peers: [ADA] }, { peers: [BEN], mineAt: 30 }, { peers: [ADA, BEN], mineAt: 99 }];
  const targets = [
    { route: pathOf(BEN), entry: { sentAt: 50 } },
    { route: '/c/x/y', entry: { sentAt: 40, label: 'Garden', iconUrl: 'https://a.example/i' } },
    { route: '/c/x/z', entry: { sentAt: 45 } },
    { route: pathOf(CAI), entry: { sentAt: 20 } },
    { route: pathOf(ADA, CAI), entry: { sentAt: 60 } },
  ];
  const planned = planLauncherShortcuts(conversations, targets, 9);
  expect(planned.map(({ id, sentAt }) => [id, sentAt])).toEqual([
    [pathOf(BEN), 50],
    ['/c/x/y', 40],
    [pathOf(CAI), 20],
    [pathOf(ADA), 0],
  ]);
  expect(planLauncherShortcuts(conversations, targets, 1)).toEqual(planned.slice(0, 1));
});
