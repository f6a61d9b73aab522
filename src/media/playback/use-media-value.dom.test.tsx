import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { useMediaLength } from './use-media-value.ts';

test.each([
  ['no length yet', Number.NaN, 12],
  ['an infinite length', Infinity, 12],
  ['only the length of the first fragment', 1, 12],
  ['less because of rounding', 11.6, 11.6],
  ['more', 14, 14],
])('useMediaLength for audio announced as 12 seconds long, if the file reports %s', (_, duration, length) => {
  const audio = { duration, addEventListener() {}, removeEventListener() {} } as unknown as HTMLMediaElement;
  let shown: number | undefined;
  const Player = () => {
    shown = useMediaLength(audio, 12);
    return null;
  };
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Player />));
  expect(shown).toBe(length);
  act(() => root.unmount());
});
