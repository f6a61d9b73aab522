import 'fake-indexeddb/auto';
import { act, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { KV_DATABASE } from '#src/core/names/databases.ts';
import { DRAFT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { IndexedDBKvStore } from '#src/core/store/indexed-db-kv-store.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { until } from '#src/core/until.fixture.ts';
import {
  composerDrafts,
  composerKeyOf,
  draftReady,
  PASSING_CHAT,
  readComposerDraft,
  resetComposerDrafts,
  saveComposerDraft,
} from './composer-drafts.ts';
import { type ComposerDraft, useComposerDraft } from './use-composer-draft.ts';

test('a message sent while the stored drafts are loading does not come back as a draft', async () => {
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

/** Simulates a newly opened page with a composer for each of these chats. */
function openComposers(...chats: readonly string[]) {
  const drafts = new Map<string, ComposerDraft>();
  function Composer({ chat }: { readonly chat: string }) {
    const draft = useComposerDraft(chat);
    useEffect(() => void drafts.set(chat, draft), [chat, draft]);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(chats.map((chat) => <Composer key={chat} chat={chat} />)));
  return { drafts, textOf: (chat: string) => drafts.get(chat)?.text, close: () => act(() => root.unmount()) };
}

describe('with another tab open', () => {
  let otherTab: IndexedDBKvStore;
  const draftOfOther = (chat: string) => `${DRAFT_PREFIX}${chat}@null#other`;
  beforeEach(() => {
    vi.restoreAllMocks();
    resetComposerDrafts();
    otherTab = new IndexedDBKvStore(KV_DATABASE);
    return () => otherTab.close();
  });

  test('a new composer shows the latest draft until that draft is sent or the user types', async () => {
    const text = 'Who has the ladder?';
    const former = { content: 'Of an older build', attachments: [] };
    await otherTab.set(`${DRAFT_PREFIX}former`, former);
    for (const chat of ['sent', 'changed', 'kept']) {
      await otherTab.set(`${DRAFT_PREFIX}${chat}`, former);
      await otherTab.set(draftOfOther(chat), { content: text, attachments: [], writtenMs: 2 });
    }
    const page = openComposers('sent', 'changed', 'kept', 'former');
    await until(() => expect(['sent', 'changed', 'kept'].map(page.textOf)).toEqual([text, text, text]));
    expect(page.textOf('former')).toBe(former.content);
    act(() => page.drafts.get('changed')?.setText('Mine'));
    for (const chat of ['sent', 'changed']) await otherTab.delete(draftOfOther(chat));
    await until(() => expect(['sent', 'changed', 'kept'].map(page.textOf)).toEqual(['', 'Mine', text]));
    page.close();
  });

  test('typing keeps the other tab’s draft, and sending deletes the same text in all tabs', async () => {
    const page = openComposers('chat');
    await until(() => expect(composerDrafts.warmed).toBe(true));
    await otherTab.set(draftOfOther('chat'), { content: 'From over there', attachments: [], writtenMs: 5 });
    act(() => page.drafts.get('chat')?.setText('From here'));
    await until(() => expect(readComposerDraft('chat').content).toBe('From here'));
    expect(await otherTab.get(draftOfOther('chat'))).toMatchObject({ content: 'From over there' });
    await otherTab.set(draftOfOther('chat'), { content: 'From here', attachments: [], writtenMs: 6 });
    await until(() => expect(composerDrafts.get('chat@null#other')?.content).toBe('From here'));
    const draft = page.drafts.get('chat')!;
    act(() => draft.clear());
    act(() => draft.forget('From here'));
    await expect.poll(() => otherTab.list({ prefix: `${DRAFT_PREFIX}chat` })).toEqual([]);
    page.close();
  });
});

test('a draft is saved during continuous typing, and immediately when the page is hidden', async () => {
  vi.restoreAllMocks();
  await composerDrafts.ready();
  const page = openComposers('steady');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const write = (text: string) => act(() => page.drafts.get('steady')!.setText(text));
    for (let length = 1; length <= 10; length++) {
      write('x'.repeat(length));
      act(() => void vi.advanceTimersByTime(150));
    }
    expect(readComposerDraft('steady').content.length).toBeGreaterThan(5);
    write('The last word');
    document.dispatchEvent(new Event('visibilitychange'));
    expect(readComposerDraft('steady').content).toBe('The last word');
    // A message that is still being sent could be lost if the page closes.
    act(() => page.drafts.get('steady')!.clear());
    document.dispatchEvent(new Event('visibilitychange'));
    expect(readComposerDraft('steady').content).toBe('The last word');
  } finally {
    vi.useRealTimers();
    page.close();
  }
});

test('text typed while the stored drafts are loading is not overwritten', async () => {
  saveComposerDraft('chat', { content: 'old' });
  const reading = draftReady('chat');
  saveComposerDraft('chat', { content: 'new' });
  await reading;
  expect(readComposerDraft('chat').content).toBe('new');
});

test('the draft of a chat that stores nothing on the device is kept in memory only', async () => {
  const store = vi.spyOn(getLocalDb().kv, 'set');
  const chat = composerKeyOf(undefined, `${PASSING_CHAT}near`);
  const first = openComposers(chat);
  act(() => first.drafts.get(chat)!.setText('Is the'));
  first.close();
  const page = openComposers(chat);
  expect(page.textOf(chat)).toBe('Is the');
  // The message was rejected before the text box was cleared.
  act(() => page.drafts.get(chat)!.giveBack('Is the'));
  expect(page.textOf(chat)).toBe('Is the');
  act(() => page.drafts.get(chat)!.clear());
  act(() => page.drafts.get(chat)!.setText('ladder back?'));
  act(() => page.drafts.get(chat)!.giveBack('Is the'));
  expect(page.textOf(chat)).toBe('Is the\nladder back?');
  page.close();
  expect(store).not.toHaveBeenCalled();
});
