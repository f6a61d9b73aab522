import { expect, test } from 'vitest';
import { TrackTimeline } from './track-timeline.ts';

test('TrackTimeline fills gaps with silence and skips overlapping audio', () => {
  const timeline = new TrackTimeline();
  expect(timeline.place(-100, 500)).toEqual({ silence: 0, skip: 100 }); // Before the recording began.
  expect(timeline.place(300, 500)).toEqual({ silence: 0, skip: 100 });
  expect(timeline.place(500, 300)).toBeUndefined();
  expect(timeline.place(1_800, 100)).toEqual({ silence: 1_000, skip: 0 });
  expect([timeline.pad(2_000), timeline.pad(1_000)]).toEqual([100, 0]);
});
