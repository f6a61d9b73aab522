import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { MediaHoldContext } from '#src/media/hold/media-hold.ts';
import { DialogPicture } from './dialog-card.tsx';
import type { FoldedDialog } from './fold-dialogs.ts';

const hex = (letter: string) => letter.repeat(64);
const dialog: FoldedDialog = {
  id: hex('d'),
  title: 'Roofs',
  messages: [],
  anchors: [],
  topicIds: [],
  tags: [],
  image: { url: 'https://watching.example/1', key: hex('4'), nonce: '5'.repeat(32), hash: hex('6') },
  author: hex('1') as Pubkey,
  createdAt: 0,
};

test('the picture of a dialog is not requested from a held-back host', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // no test code triggers the updates here
  const fetched = vi.fn<(url: string) => Promise<never>>(() => Promise.reject(new Error('offline')));
  vi.stubGlobal('fetch', fetched);
  const askedHosts = () => fetched.mock.calls.map(([url]) => new URL(String(url)).host);
  const show = (isHeld: boolean) => {
    const root = createRoot(document.createElement('div'));
    const hold = { media: () => false, host: () => isHeld, mode: 'strangers' } as const;
    root.render(
      <QueryClientProvider client={new QueryClient()}>
        <MediaHoldContext value={hold}>
          <DialogPicture dialog={dialog} messages={[]} />
        </MediaHoldContext>
      </QueryClientProvider>,
    );
    return root;
  };
  const held = show(true);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(askedHosts()).toEqual([]);
  const open = show(false);
  await vi.waitFor(() => expect(askedHosts()).toContain('watching.example'));
  for (const root of [held, open]) root.unmount();
  vi.unstubAllGlobals();
});
