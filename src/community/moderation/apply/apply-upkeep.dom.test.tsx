import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { ApplyUpkeep } from './apply-upkeep.tsx';

const useOwnApplyForm = vi.hoisted(() => vi.fn<() => object>(() => ({})));
vi.mock('./use-own-apply-form.ts', () => ({ useApplyFormKey: () => undefined, useOwnApplyForm }));
vi.mock('@tanstack/react-query', async (original) => ({ ...(await original<object>()), useQuery: () => ({}) }));
vi.mock('#src/accounts/login/current-user.ts', () => ({ useCurrentUser: () => ({}) }));
vi.mock('#src/community/admin/use-community-change.ts', () => ({ useCommunityAccess: () => undefined }));
vi.mock('#src/community/sync/control/use-control-state.ts', () => ({ useControlState: () => ({}) }));

test('the application form is only looked after once the conversation has loaded, but within half a minute', async () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<ApplyUpkeep community={freshCommunity('Harbour', newMember().pubkey, []).community} />));
  await act(() => vi.advanceTimersByTimeAsync(5_000));
  expect(useOwnApplyForm).not.toHaveBeenCalled();
  await act(() => vi.advanceTimersByTimeAsync(25_000));
  expect(useOwnApplyForm).toHaveBeenCalled();
  act(() => root.unmount());
});
