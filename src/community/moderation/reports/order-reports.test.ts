import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { CommunityReport } from './load-community-reports.ts';
import { orderReports } from './order-reports.ts';

test('orderReports puts the first ten reports of each reporter before all further ones', () => {
  const by = (reporter: string, count: number) =>
    Array.from({ length: count }, (_, index) => ({ reporter, wrapId: `${reporter} ${index}` }));
  const sent = [...by('stranger', 12), ...by('busy member', 11), ...by('member', 1)] as unknown as CommunityReport[];
  const ordered = orderReports(sent, (person: Pubkey) => person.includes('member'));
  const names = ordered.map(({ wrapId }) => wrapId);
  expect(names).toHaveLength(24);
  expect([names[0], names[10], names[11], ...names.slice(-3)]).toEqual([
    'busy member 0',
    'member 0',
    'stranger 0',
    'busy member 10',
    'stranger 10',
    'stranger 11',
  ]);
});
