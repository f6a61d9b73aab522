import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { openScreens } from '#src/core/relay/screen-relay.fixture.ts';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { satsOf } from '#src/wallet/amounts.ts';
import { useMessageDetails } from './use-message-details.ts';

const NOTHING = { pollVotes: new Map(), reactions: new Map(), zaps: new Map() };
const NOBODY = new Set<string>();

test('a reaction that cannot be sent or removed shows the reason', async () => {
  openScreens();
  const toasts: Toast[] = [];
  onTestFinished(presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} }));
  const refuse = () => Promise.reject(new Error('Not today'));
  let details: ReturnType<typeof useMessageDetails> | undefined;
  function Channel() {
    details = useMessageDetails(NOTHING, new Map(), 'ana', NOBODY, 'c'.repeat(64) as ChannelId, refuse);
    return null;
  }
  onTestFinished(showScreen(<Channel />));
  await vi.waitFor(() => expect(details).toBeDefined());
  const { react } = details!.reactionsFor('a'.repeat(64))!;
  react({ content: '👍' });
  await expect.poll(() => toasts).toMatchObject([{ title: "Your reaction wasn't sent", description: 'Not today' }]);
  react({ content: '👍', mineEventId: 'b'.repeat(64) });
  await expect.poll(() => toasts[1]).toMatchObject({ title: "Your reaction couldn't be removed" });
});

test('zaps by muted users are left out with their comments', async () => {
  openScreens();
  const zapOf = (pubkey: string) =>
    ({ id: pubkey, pubkey, sats: satsOf(21), comment: 'Read this', rail: 'lightning' }) as const;
  const rows = { ...NOTHING, zaps: new Map([['message', [zapOf('ana'), zapOf('mallory')]]]) };
  let details: ReturnType<typeof useMessageDetails> | undefined;
  function Channel() {
    details = useMessageDetails(rows, new Map(), undefined, new Set(['mallory']), undefined, async () => {});
    return null;
  }
  onTestFinished(showScreen(<Channel />));
  await vi.waitFor(() => expect(details).toBeDefined());
  expect(details!.zapsFor('message')?.tally).toMatchObject({ count: 1, totalSats: 21, zaps: [{ pubkey: 'ana' }] });
});
