import { expect, test } from 'vitest';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { buildPushWatches, type PushWatchInput } from './build-push-watches.ts';
import { BASE_PUSH_LIMITS, fitPushWatchesToLimits, SERVICE_PUSH_LIMITS } from './fit-push-watches.ts';
import type { PushWatch } from './types.ts';

const [A, B] = ['wss://a.example', 'wss://b.example'] as RelayUrl[] as [RelayUrl, RelayUrl];
const ME = 'e'.repeat(64) as Pubkey;
const [ANA, BEN] = ['a'.repeat(64), 'b'.repeat(64)];
const ON = { directMessages: true, reactions: true, replies: true };

const watchesOf = (input: Partial<PushWatchInput>): PushWatch[] =>
  buildPushWatches({
    pubkey: ME,
    prefs: ON,
    nip29Groups: [],
    dmRelays: [],
    dmFollows: [],
    dmLevels: {},
    tavrine: [],
    ...input,
  });
const filtersOf = (input: Partial<PushWatchInput>) =>
  Object.fromEntries(watchesOf(input).map(({ filter, id }) => [id.replace(/-[0-9a-f]{12}$/, ''), filter]));

test.each<[what: string, input: Partial<PushWatchInput>, watches: Record<string, object>]>([
  ['nothing', {}, {}],
  [
    'groups, each at the higher of its levels',
    {
      prefs: { ...ON, replies: false },
      nip29Groups: [
        { relay: A, groupId: 'tea', level: 'mentions' },
        { relay: A, groupId: 'tea', level: 'all' },
        { relay: A, groupId: 'art', level: 'mentions' },
      ],
    },
    {
      'sarvik-groups': { kinds: [9], '#h': ['tea'] },
      'sarvik-groups-mention': { kinds: [9], '#h': ['art'], '#p': [ME] },
      'sarvik-groups-directed': { kinds: [7], '#h': ['art', 'tea'], '#p': [ME] },
    },
  ],
  [
    'direct messages except those of one muted conversation',
    { dmRelays: [B, A, B], dmFollows: [BEN, ANA], dmLevels: { [ANA]: 'nothing' } },
    {
      'sarvik-dm17': { kinds: [1059], '#p': [ME] },
      'sarvik-dm': { kinds: [4], '#p': [ME], authors: [BEN] },
    },
  ],
  [
    'only conversations with a level of their own',
    {
      prefs: { ...ON, directMessages: false },
      dmRelays: [A],
      dmFollows: [BEN],
      dmLevels: { [ANA]: 'all', [`${ANA},${BEN}`]: 'all' },
    },
    {
      'sarvik-dm17': { kinds: [1059], '#p': [ME] },
      'sarvik-dm': { kinds: [4], '#p': [ME], authors: [ANA] },
    },
  ],
  [
    'channels of two communities on the same relays, except a muted one',
    {
      tavrine: [
        { relays: [A, B], streams: [{ pk: BEN }], muted: false },
        { relays: [B, A], streams: [{ pk: ANA }], muted: false },
        { relays: [A], streams: [{ pk: ME }], muted: true },
      ],
    },
    { 'sarvik-t2': { kinds: [1059], authors: [ANA, BEN] } },
  ],
])('buildPushWatches watches %s', (_, input, watches) => expect(filtersOf(input)).toEqual(watches));

test('buildPushWatches keeps the ids and the property order of existing registrations', () => {
  const [watch] = watchesOf({ tavrine: [{ relays: [B, A], streams: [{ pk: ANA }], muted: false }] });
  expect(JSON.stringify(watch)).toBe(
    `{"id":"sarvik-t2-f46b1e9d7fb7","relays":["${A}","${B}"],"filter":{"kinds":[1059],"authors":["${ANA}"]}}`,
  );
});

const watch = (id: string, relays: readonly RelayUrl[], values: number): PushWatch => ({
  id,
  relays,
  filter: { kinds: [9], '#h': Array.from({ length: values }, (_, n) => String(n)) },
});

test('fitPushWatchesToLimits splits long watches and puts direct messages first', () => {
  const many = Array.from({ length: 12 }, (_, n) => `wss://${n}.example` as RelayUrl);
  const watches = [watch('sarvik-groups-x', [A], 600), watch('sarvik-t2-x', many, 1), watch('sarvik-dm17', [B], 1)];
  const { dropped, subscriptions } = fitPushWatchesToLimits(watches, SERVICE_PUSH_LIMITS);
  expect(dropped).toBe(0);
  expect(subscriptions.map(({ relays }) => relays.length)).toEqual([1, 10, 2, 1]);
  expect(subscriptions[0]?.relays).toEqual([B]);
  expect(subscriptions[3]?.filters.map((filter) => filter['#h']?.length)).toEqual([500, 100]);
});

test('fitPushWatchesToLimits shortens long author lists to fit an event, and keeps some of each watch', () => {
  const many = (id: string, count: number): PushWatch => ({
    id,
    relays: [A],
    filter: { kinds: [4], authors: Array.from({ length: count }, (_, n) => String(n).padStart(64, '0')) },
  });
  const watches = [many('sarvik-dm', 1_000), many('sarvik-t2-x', 200)];
  const { dropped, subscriptions } = fitPushWatchesToLimits(watches, SERVICE_PUSH_LIMITS);
  expect(JSON.stringify(subscriptions).length).toBeLessThan(40_000);
  const [messages = 0, community] = subscriptions.flatMap(({ filters }) =>
    filters.map(({ authors }) => authors?.length),
  );
  expect([messages > 300, community, dropped]).toEqual([true, 200, 1]);
});

test('fitPushWatchesToLimits drops the least important watches for a backend with low limits', () => {
  const groups = Array.from({ length: 12 }, (_, n) =>
    watch(`sarvik-groups-${n}`, [`wss://${n}.example` as RelayUrl], 1),
  );
  const fitted = fitPushWatchesToLimits([...groups, watch('sarvik-dm17', [A], 1)], BASE_PUSH_LIMITS);
  expect([fitted.subscriptions.length, fitted.dropped, fitted.subscriptions[0]?.relays]).toEqual([10, 3, [A]]);
});
