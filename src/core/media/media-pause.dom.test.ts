import { expect, test, vi } from 'vitest';
import { pauseAllMedia } from './media-pause.ts';

test('pauseAllMedia pauses audible files, but not muted ones or live streams', () => {
  const play = (state: Partial<HTMLMediaElement>) => {
    const element = document.createElement('video');
    for (const [key, value] of Object.entries({ paused: false, muted: false, srcObject: null, ...state }))
      Object.defineProperty(element, key, { value });
    document.body.append(element);
    return vi.spyOn(element, 'pause').mockImplementation(() => {});
  };
  const calls = [{}, { muted: true }, { srcObject: {} as MediaStream }, { paused: true }].map(play);
  pauseAllMedia();
  expect(calls.map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0, 0]);
});
