import { expect, test } from 'vitest';
import { Person } from '../person.fixture.ts';
import { dm17RowOf } from '../protocol/rumor.ts';
import { withArrivals } from './thread.ts';

const [me, ana] = [new Person(), new Person()];

test('withArrivals omits messages from before the loaded part, unless they arrived late', () => {
  const rowAt = (createdAt: number) => dm17RowOf(ana.rumor([me], { createdAt }), me.pubkey)!;
  const late = { ...rowAt(60), arrivedAt: 300 };
  const thread = withArrivals({ rows: [rowAt(100)], since: 100 }, [ana.pubkey], [rowAt(50), late, rowAt(200)]);
  expect(thread.rows.map(({ createdAt }) => createdAt)).toEqual([100, 200, 60]);
});
