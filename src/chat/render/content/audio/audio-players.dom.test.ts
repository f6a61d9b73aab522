import { expect, test, vi } from 'vitest';
import { pauseOtherAudio, playNextAudio, registerAudioPlayer } from './audio-players.ts';

test('one voice message plays at a time, and the next one down the page follows', () => {
  const elements = ['a', 'b', 'c', 'd'].map(() => document.body.appendChild(document.createElement('audio')));
  const [a, b, , d] = elements as [HTMLAudioElement, HTMLAudioElement, HTMLAudioElement, HTMLAudioElement];
  const played: string[] = [];
  const play = (name: string) => () => void played.push(name);
  // Registered out of document order; `c` has no element yet.
  registerAudioPlayer({ element: () => d, play: play('d') });
  registerAudioPlayer({ element: () => a, play: play('a') });
  registerAudioPlayer({ element: () => null, play: play('c') });
  const leave = registerAudioPlayer({ element: () => b, play: play('b') });
  for (const element of elements) Object.defineProperty(element, 'paused', { value: element !== a });
  const paused = elements.map((element) => vi.spyOn(element, 'pause').mockImplementation(() => {}));

  pauseOtherAudio(b);
  expect(paused.map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0, 0]);

  playNextAudio(a);
  leave();
  playNextAudio(a);
  playNextAudio(d);
  expect(played).toEqual(['b', 'd']);
});
