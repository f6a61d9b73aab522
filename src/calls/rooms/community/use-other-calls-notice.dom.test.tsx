import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { presentToasts } from '#src/shell/ui/toasts/toast.ts';
import { EMPTY_VOICE_ROSTER, type VoicePresent } from '../../signals/presence.ts';
import { useOtherCallsNotice } from './use-other-calls-notice.tsx';

const [A, B] = ['https://a.example', 'https://b.example'] as const;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface CallProps {
  readonly mine: string;
  readonly others: string;
}

function Call({ mine, others }: CallProps) {
  const present = [{ broker: others } as VoicePresent];
  useOtherCallsNotice({
    roster: { ...EMPTY_VOICE_ROSTER, present },
    broker: mine,
    hasOwnBrokers: true,
    onJoin: () => {},
  });
  return null;
}

/** Each state of the call and its duration. */
test.each<[string, readonly (readonly [CallProps, ms: number])[], number]>([
  ['when the user joins', [[{ mine: A, others: B }, 1]], 1],
  [
    'but not while the call moves to the next broker',
    [
      [{ mine: A, others: A }, 60_000],
      [{ mine: B, others: A }, 10_000],
      [{ mine: B, others: B }, 60_000],
    ],
    0,
  ],
  [
    'when they stay there',
    [
      [{ mine: A, others: A }, 60_000],
      [{ mine: A, others: B }, 60_000],
    ],
    1,
  ],
])('members on another broker cause a notice %s', (_, states, times) => {
  const show = vi.fn<() => void>();
  const release = presentToasts({ show, dismiss: () => {} });
  show.mockClear(); // Toasts of the previous test case are still open.
  const root = createRoot(document.createElement('div'));
  for (const [state, ms] of states) {
    act(() => root.render(<Call {...state} />));
    act(() => void vi.advanceTimersByTime(ms));
  }
  expect(show).toHaveBeenCalledTimes(times);
  act(() => root.unmount());
  release();
});
