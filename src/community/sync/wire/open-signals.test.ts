import { expect, onTestFinished, test, vi } from 'vitest';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { ChannelFixture } from '../channel.fixture.ts';
import { openSignal } from './open-signals.ts';

test.each([
  [3, true],
  // Moderators send orders only once, but all other signals have been repeated by then.
  [60, false],
])('a page that is %i s behind opens the latest signals first, and all others afterwards', async (secs, areEarly) => {
  const channel = new ChannelFixture();
  const texts = Array.from({ length: 300 }, (_, at) => `${at}`);
  const seals = await Promise.all(texts.map((text) => channel.seal(text)));
  const wraps = seals.map((seal) => channel.wrap(seal, { kind: EPHEMERAL_STREAM_WRAP_KIND }));
  const heard: string[] = [];
  const early: string[] = [];
  const now = performance.now.bind(performance);
  let passedMs = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + passedMs);
  onTestFinished(() => clock.mockRestore());
  for (const wrap of wraps) {
    openSignal(wrap, channel.stream().group, ({ content }, isEarly) => {
      heard.push(content);
      if (isEarly) early.push(content);
    });
  }
  passedMs = secs * 1_000;
  await expect.poll(() => heard.length).toBe(300);
  const latest = texts.slice(-256);
  // The first one may have been opened as soon as it arrived.
  expect(heard.filter((text) => text !== '0').slice(0, 256)).toEqual(latest);
  expect(early).toEqual(areEarly ? latest : []);
  expect(heard.toSorted()).toEqual(texts.toSorted());
});
