import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { type PulseSample, PulseSampler } from './pulse-sampler.ts';

const HOUR = 1_790_038_800;
const [ANN, BEN, CLEO] = ['ann', 'ben', 'cleo'] as string[] as Pubkey[];
const [ROOF, SHED] = ['roof', 'shed'] as string[] as ChannelId[];
const everybody = (at: number, change: Partial<PulseSample> = {}): PulseSample => ({
  at,
  healthy: true,
  online: new Set([ANN!, BEN!, CLEO!]),
  rooms: new Map([
    [ROOF!, new Set([ANN!, BEN!])],
    [SHED!, new Set([CLEO!])],
  ]),
  members: 40,
  ...change,
});
function record(...samples: readonly PulseSample[]) {
  const sampler = new PulseSampler();
  for (const sample of samples) sampler.sample(sample);
  return sampler;
}

test('an interval across a full hour is divided between both hours', () => {
  const sampler = record(everybody(HOUR - 2), everybody(HOUR + 3, { online: new Set([ANN!, BEN!]) }));
  expect(sampler.dirtyHours()).toEqual([HOUR - 3_600, HOUR]);
  expect(sampler.hour(HOUR - 3_600).slots.at(-1)).toEqual([2, 4, 6, 4, 2, 3, 2, -1]);
  expect(sampler.hour(HOUR).slots[0]).toEqual([3, 6, 9, 6, 2, 3, 2, 40]);
});

test.each<[string, readonly PulseSample[]]>([
  ['a long gap', [everybody(HOUR), everybody(HOUR + 80)]],
  ['a moment without a connection', [everybody(HOUR), everybody(HOUR + 5, { healthy: false }), everybody(HOUR + 10)]],
  ['a clock that was set back', [everybody(HOUR + 5), everybody(HOUR)]],
])('PulseSampler records nothing for %s', (_, samples) => {
  expect(record(...samples).hours()).toEqual([]);
});

test('PulseSampler forgets hours that were not published within a day', () => {
  const sampler = record(everybody(HOUR), everybody(HOUR + 5), everybody(HOUR + 26 * 3_600));
  expect([sampler.hours(), sampler.dirtyHours()]).toEqual([[], []]);
});
