import { expect, test } from 'vitest';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { activityFilterBatches, newestActivity } from './community-activity.ts';
import { readControlWraps } from './control-peek.ts';

const wraps = Array.from({ length: 250 }, (_, at) => ({ id: String(at), created_at: 1_000 - (at >> 1) }) as NostrEvent);

/** Returns at most a hundred events, whatever the limit is, and fails after this number of answers. */
function relaySending(answers: number): Pick<RelayPool, 'relay'> {
  let count = 0;
  const queryStrict = async ([{ until = Infinity } = {}]: readonly NostrFilter[]) => {
    if (++count > answers) throw new Error('the socket has closed');
    return wraps.filter(({ created_at }) => created_at <= until).slice(0, 100);
  };
  return { relay: () => ({ queryStrict }) as unknown as ReturnType<RelayPool['relay']> };
}

test.each([
  ['all events of a relay that sends small pages', 9, { count: 250, isWhole: true }],
  ['a part, marked as incomplete, if the relay fails', 2, { count: 198, isWhole: false }],
])('readControlWraps returns %s', async (_, answers, expected) => {
  const read = await readControlWraps(
    relaySending(answers),
    'wss://a.example',
    'x' as Pubkey,
    new AbortController().signal,
  );
  expect({ count: read.wraps.length, isWhole: read.isWhole }).toEqual(expected);
});

test('communities on the same relays share requests, and events dated in the future are ignored', () => {
  const targets = Array.from({ length: 17 }, (_, at) => ({
    key: `link ${at}`,
    authors: [`stream ${at}`],
    relays: at % 2 ? ['wss://a.example', 'wss://b.example'] : ['b.example', 'a.example/'],
  }));
  expect(activityFilterBatches(targets, 100).map(({ filters }) => filters.length)).toEqual([10, 7]);
  const events = [
    { pubkey: 'stream 0', created_at: 90 },
    { pubkey: 'stream 0', created_at: 80 },
    { pubkey: 'stream 1', created_at: 101 },
  ];
  expect([...newestActivity(targets, events, 100)]).toEqual([['link 0', 90]]);
});
