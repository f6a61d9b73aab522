import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { useTypingThrottle } from './use-typing-throttle.ts';

test('useTypingThrottle allows one signal per interval in each channel', () => {
  let maySignal = (): boolean => false;
  const View = ({ place }: { place: string }) => {
    maySignal = useTypingThrottle([], 'ana', place);
    return null;
  };
  const root = createRoot(document.createElement('div'));
  const typedIn = (place: string): boolean => {
    act(() => root.render(<View place={place} />));
    return maySignal();
  };
  expect(['general', 'general', 'random', 'random'].map(typedIn)).toEqual([true, false, true, false]);
  act(() => root.unmount());
});
