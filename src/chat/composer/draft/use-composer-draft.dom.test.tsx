import 'fake-indexeddb/auto';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { type ComposerDraft, useComposerDraft } from './use-composer-draft.ts';

test('what was sent while the draft was still being read does not come back', async () => {
  let endReading = () => {};
  const reading = new Promise<void>((resolve) => (endReading = resolve));
  vi.spyOn(getLocalDb().kv, 'list').mockImplementation(() => reading.then(() => []));
  let draft!: ComposerDraft;
  function Composer() {
    draft = useComposerDraft('chat');
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Composer />));
  act(() => draft.setText('Anybody there?'));
  act(() => draft.clear());
  await act(async () => endReading());
  expect(draft.text).toBe('');
  act(() => draft.giveBack('Anybody there?'));
  expect(draft.text).toBe('Anybody there?');
  act(() => root.unmount());
});
