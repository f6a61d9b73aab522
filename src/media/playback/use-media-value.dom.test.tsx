import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { useMediaLength } from './use-media-value.ts';

test.each([
  ['nothing yet', Number.NaN, 12],
  ['no end', Infinity, 12],
  ['only the first fragment', 1, 12],
  ['less by no more than the rounding', 11.6, 11.6],
  ['more', 14, 14],
])('a sound that was sent as 12 seconds long, of which the file tells %s', (_, duration, length) => {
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
