import 'fake-indexeddb/auto';
import { act, useSyncExternalStore } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { composerDrafts, readComposerDraft, resetComposerDrafts } from '../draft/composer-drafts.ts';
import { closeTrays, type Tray, trayOf } from './tray.ts';
import type { TrayItem } from './types.ts';
import { useDraftAttachments } from './use-draft-attachments.ts';

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });

async function openComposer(): Promise<{ readonly tray: Tray; readonly close: () => void }> {
  const tray = trayOf('chat');
  function Composer() {
    useDraftAttachments(
      'chat',
      useSyncExternalStore(tray.subscribe, () => tray.items),
      tray,
    );
    return null;
  }
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Composer />));
  await act(async () => composerDrafts.ready());
  return { tray, close: () => act(() => root.unmount()) };
}

test('an encrypted attachment is kept until the page closes; the next page reports it as lost', async () => {
  const plain: TrayItem = { kind: 'attachment', url: 'https://media.example/map', entries: [], label: 'map.txt' };
  const encryption = { algorithm: 'aes-gcm', key: 'secret', nonce: '00' } as const;
  const sealed: TrayItem = { ...plain, url: 'https://media.example/sealed', label: 'letter.txt', encryption };
  const first = await openComposer();
  await act(async () => first.tray.change(() => [plain, sealed]));
  await vi.waitFor(() => expect(readComposerDraft('chat').attachments).toHaveLength(2));
  expect(JSON.stringify(readComposerDraft('chat'))).not.toMatch(/secret|sealed/);
  first.close();

  const again = await openComposer();
  expect(again.tray.items).toEqual([plain, sealed]);
  expect(toast).not.toHaveBeenCalled();
  again.close();

  // Simulates a page that was opened again.
  closeTrays();
  resetComposerDrafts();
  const later = await openComposer();
  await vi.waitFor(() => expect(later.tray.items).toMatchObject([{ url: plain.url }]));
  expect(vi.mocked(toast).mock.calls).toMatchObject([[{ description: expect.stringContaining('letter.txt') }]]);
  await vi.waitFor(() => expect(readComposerDraft('chat').attachments).toHaveLength(1));
  later.close();
});
