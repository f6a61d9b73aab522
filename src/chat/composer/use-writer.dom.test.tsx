import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, useEffect, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { CustomEmojisContext, type CustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { NOTHING_ATTACHED } from './attach/types.ts';
import { NO_CHOICES } from './choices.ts';
import { composerDrafts } from './draft/composer-drafts.ts';
import { type ComposerDraft, useComposerDraft } from './draft/use-composer-draft.ts';
import type { ChatWriting } from './types.ts';
import { useWriter, type Writer } from './use-writer.ts';

const ME = { pubkey: 'a'.repeat(64) } as SignedInUser;
const NO_RELAYS = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

async function openWriter(chat: Partial<ChatWriting> = {}) {
  await composerDrafts.ready();
  const send = vi.fn<ChatWriting['sendOverride']>(async () => {});
  let draft!: ComposerDraft;
  let writer!: Writer;
  function Composer() {
    const written = useComposerDraft('early');
    const current = useWriter(
      { groupId: 'early', sendOverride: send, ...chat },
      {
        textareaRef: useRef(null),
        draft: written,
        choices: NO_CHOICES,
        onChoose: () => {},
        maxLength: 100,
        attached: NOTHING_ATTACHED,
        onDone: (sent) => written.clear(sent),
        onOpenPoll: () => {},
      },
    );
    useEffect(() => {
      draft = written;
      writer = current;
    });
    return null;
  }
  const root = createRoot(document.createElement('div'));
  const client = new QueryClient();
  const show = (emojis: CustomEmojis) =>
    act(async () =>
      root.render(
        <QueryClientProvider client={client}>
          <EventStoreProvider>
            <NostrProvider relaySets={NO_RELAYS}>
              <AppContext value={settingsOf()}>
                <CurrentUserContext value={{ user: ME, users: [ME] }}>
                  <CustomEmojisContext value={emojis}>
                    <Composer />
                  </CustomEmojisContext>
                </CurrentUserContext>
              </AppContext>
            </NostrProvider>
          </EventStoreProvider>
        </QueryClientProvider>,
      ),
    );
  await show({ emojis: [], isLoading: true });
  return {
    send,
    show,
    text: () => draft.text,
    write: (text: string) => act(() => draft.setText(text)),
    submit: () => act(() => writer.submit()),
    writer: () => writer,
    close: () => act(() => root.unmount()),
  };
}

test('a message is sent once its custom emoji have loaded, and text typed meanwhile stays', async () => {
  const page = await openWriter();
  page.write('Ahoy :boat:');
  page.submit();
  page.write('Ahoy :boat:Next');
  expect(page.send).not.toHaveBeenCalled();
  await page.show({ emojis: [{ shortcode: 'boat', url: 'https://emoji.example/boat' }], isLoading: true });
  await vi.waitFor(() => expect(page.text()).toBe('Next'));
  const [content, tags] = page.send.mock.lastCall!;
  expect(content).toBe('Ahoy :boat:');
  expect(tags).toContainEqual(['emoji', 'boat', 'https://emoji.example/boat']);
  page.close();
});

test('a command waits for the bot list, and a mention waits for the list of names', async () => {
  const page = await openWriter({ bots: { pubkeys: [] }, mentionPubkeys: [] });
  page.write('/roll 6');
  page.submit();
  const run = vi.fn<(line: string) => boolean>(() => true);
  page.writer().botsRef.current = run;
  await vi.waitFor(() => expect(run).toHaveBeenCalledExactlyOnceWith('/roll 6'));
  page.write('@Crew: tea');
  page.submit();
  expect(page.send).not.toHaveBeenCalled();
  page.writer().namesRef.current = (content) => ({ content, tags: [['role', '01']] });
  await vi.waitFor(() => expect(page.send).toHaveBeenCalledOnce());
  expect(page.send.mock.lastCall?.[1]).toContainEqual(['role', '01']);
  page.close();
});
