import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { Community } from '#src/community/protocol/types.ts';
import { useStrandedRecovery } from './use-stranded-recovery.ts';

const takeNewerKeys = vi.hoisted(() => vi.fn<() => Promise<boolean>>(async () => false));
vi.mock('./take-newer-keys.ts', () => ({ takeNewerKeys }));
vi.mock('./use-create-and-join.ts', () => ({ useJoinAccess: () => ({ user: {} }) }));
vi.mock('#src/community/sync/list/use-communities.ts', () => ({
  useCommunityListEntry: () => ({ invite_ref: 'link' }),
}));

afterEach(() => void vi.useRealTimers());

test('a newcomer who stays for half a minute gets the new keys', async () => {
  vi.useFakeTimers();
  function Page(): null {
    useStrandedRecovery({ idHex: 'a' } as Community, false);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Page />));
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  act(() => root.unmount());
  expect(takeNewerKeys).toHaveBeenCalledOnce();
});
