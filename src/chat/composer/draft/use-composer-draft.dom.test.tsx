import 'fake-indexeddb/auto';
import { act, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { DRAFT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { until } from '#src/core/until.fixture.ts';
import { composerDrafts, draftReady, readComposerDraft, saveComposerDraft } from './composer-drafts.ts';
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

test('what another tab has sent since this one was opened does not come back', async () => {
  vi.restoreAllMocks();
  composerDrafts.reset();
  await composerDrafts.ready();
  for (const key of ['sent', 'unsent']) saveComposerDraft(key, { content: key });
  await getLocalDb().kv.delete(`${DRAFT_PREFIX}sent`);
  const texts = new Map<string, string>();
  function Composer({ chat }: { readonly chat: string }) {
    const { text } = useComposerDraft(chat);
    useEffect(() => void texts.set(chat, text), [chat, text]);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(['sent', 'unsent'].map((chat) => <Composer key={chat} chat={chat} />)));
  await until(() => expect(Object.fromEntries(texts)).toEqual({ sent: '', unsent: 'unsent' }));
  act(() => root.unmount());
});

test('what somebody writes while the device is asked for the draft stays', async () => {
  saveComposerDraft('chat', { content: 'old' });
  vi.spyOn(composerDrafts, 'isStored').mockImplementation(async () => {
    saveComposerDraft('chat', { content: 'new' });
    return false;
  });
  await draftReady('chat');
  expect(readComposerDraft('chat').content).toBe('new');
});
