import { expect, onTestFinished, test, vi } from 'vitest';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { ChannelFixture } from '../channel.fixture.ts';
import { openSignal } from './open-signals.ts';

test('openSignal opens the latest signals first when the page can’t keep up, and all others afterwards', async () => {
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
  passedMs = 3_000;
  await expect.poll(() => heard.length).toBe(300);
  // The first one was opened as soon as it arrived.
  const latest = texts.slice(-256);
  expect(heard.slice(0, 257)).toEqual(['0', ...latest]);
  expect(early).toEqual(expect.arrayContaining(latest));
  expect(heard.toSorted()).toEqual(texts.toSorted());
});
