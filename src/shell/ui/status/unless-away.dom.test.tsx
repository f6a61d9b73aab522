import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { noteRelayClosed, noteRelayOpened } from '#src/core/relay/relay-cooldown.ts';
import { UnlessAway } from './unless-away.tsx';

test('an empty list says that it couldn’t be loaded while none of its relays can be reached', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const relays = ['wss://gone.example', 'wss://back.example'] as RelayUrl[];
  const place = document.createElement('div');
  const root = createRoot(place);
  onTestFinished(() => act(async () => root.unmount()));
  await act(async () => root.render(<UnlessAway relays={relays}>Nothing yet</UnlessAway>));
  await act(async () => vi.advanceTimersByTimeAsync(5_000));
  expect(place.textContent).toBe('Nothing yet'); // A slow connection isn't a failed one.
  for (const relay of relays) noteRelayClosed(relay);
  await act(async () => vi.advanceTimersByTimeAsync(5_000));
  expect(place.textContent).toMatch(/^This couldn't be loaded/);
  noteRelayOpened(relays[1]!);
  await act(async () => vi.advanceTimersByTimeAsync(2_000));
  expect(place.textContent).toBe('Nothing yet');
});
