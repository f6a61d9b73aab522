import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ListedUpdate } from '../types.ts';
import { addItem } from './change-queue.ts';
import { useWatchState, type WatchedTogether } from './use-watch-state.ts';
import { NOTHING_WATCHED } from './watch-state.ts';

test('useWatchState returns to the shared state if its own change was based on a discarded one', async () => {
  const root = createRoot(document.createElement('div'));
  let watched: WatchedTogether;
  let updates: readonly ListedUpdate[] = [];
  function Screen() {
    watched = useWatchState({
      stateUpdates: updates,
      sendState: (payload) => void (updates = [...updates, { id: `${updates.length}`, payload }]),
      onRealtime: () => () => {},
      sendRealtime: () => {},
    });
    return null;
  }
  const hear = (rev: number) =>
    act(async () => {
      updates = [...updates, { id: `${updates.length}`, payload: { ...NOTHING_WATCHED, rev } }];
      root.render(<Screen />);
    });
  await hear(5_000_000);
  await act(async () => watched.change(addItem({ id: 'a' })));
  expect(watched!.state).toMatchObject({ rev: 5_000_001, queue: [{ id: 'a' }] });
  await hear(1);
  expect(watched!.state.rev).toBe(1);
});
