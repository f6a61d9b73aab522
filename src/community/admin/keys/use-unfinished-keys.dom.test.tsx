import 'fake-indexeddb/auto';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { saveRefoundJournal } from '#src/community/sync/rekey/refound-journal.ts';
import { useUnfinishedKeys } from './use-unfinished-keys.ts';

const me = newMember();
const { community } = freshCommunity('Harbour', me.pubkey, []);
const { refound } = vi.hoisted(() => ({ refound: vi.fn<() => Promise<boolean>>() }));
vi.mock('./use-refound.ts', () => ({ useRefound: () => ({ canRefound: true, refound }) }));
vi.mock('./use-key-access.ts', () => ({
  useKeyAccess: () => ({ user: { pubkey: me.pubkey }, entryNow: () => undefined, readList: async () => {} }),
}));
vi.mock('#src/community/sync/rekey/community-now.ts', () => ({ communityNow: () => community }));

function Watch() {
  useUnfinishedKeys(community);
  return null;
}

test('an interrupted change of keys is tried again every five minutes', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  saveRefoundJournal(me.pubkey, community.idHex, {
    newEpoch: '1',
    priorEpoch: '0',
    newCommit: 'a'.repeat(64),
    recipients: [me.pubkey],
    exclude: [],
    rotatedAtMs: 1,
    channelBase: {},
    snapshotId: 'b'.repeat(64),
  } as never);
  refound.mockRejectedValue(new Error('No relay accepted'));
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Watch />));
  for (const attempts of [1, 2, 3]) {
    await act(() => vi.waitFor(() => expect(refound).toHaveBeenCalledTimes(attempts), 5_000));
    await act(() => vi.advanceTimersByTimeAsync(300_000));
  }
  act(() => root.unmount());
});
