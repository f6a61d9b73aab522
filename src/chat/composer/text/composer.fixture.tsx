// A text box with its usual surroundings, for browser tests.
import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { useRef, useState, type ReactNode } from 'react';
import { render } from 'vitest-browser-react';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type AuthorProfile, authorQueryKey, parseAuthorEvent } from '#src/core/profiles/author-profile.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { RichTextArea, type RichTextAreaProps } from './rich-text-area.tsx';
import { useRichText, type RichText, type RichTextOptions } from './use-rich-text.ts';

const NO_RELAYS = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

const profileEvent = (pubkey: string, profile: object): Rumor => ({
  id: pubkey,
  pubkey,
  kind: 0,
  created_at: 1,
  tags: [],
  content: JSON.stringify(profile),
});

export interface TestComposerOptions
  extends Pick<RichTextOptions, 'emojiUrl' | 'completeEdit'>, Pick<RichTextAreaProps, 'rows' | 'onKeyDown'> {
  readonly text?: string;
  readonly names?: Readonly<Record<Pubkey, string>>;
  /** Suggestion lists beside the text area that insert text into it. */
  readonly lists?: (rich: RichText) => ReactNode;
}

export async function renderComposer({
  text = '',
  names = {},
  emojiUrl,
  completeEdit,
  lists,
  ...field
}: TestComposerOptions) {
  let canonical = text;
  let replaceText: (next: string) => void = () => {};
  const queryClient = new QueryClient();
  const rename = (pubkey: string, name: string) =>
    queryClient.setQueryData<AuthorProfile>(authorQueryKey(pubkey), parseAuthorEvent(profileEvent(pubkey, { name })));
  for (const [pubkey, name] of Object.entries(names)) rename(pubkey, name);

  function TestComposer() {
    const textareaRef = useRef<HTMLTextAreaElement>(null);
    const [value, onValueChange] = useState(text);
    canonical = value;
    replaceText = onValueChange;
    const rich = useRichText({ value, onValueChange, textareaRef, emojiUrl, completeEdit });
    return (
      <div style={{ padding: '300px 0 0 16px' }}>
        <div className="flex rounded-lg bg-secondary" style={{ width: 480 }}>
          <RichTextArea
            rich={rich}
            aria-label="Message"
            className="px-2 py-1.5 text-base"
            dir="auto"
            rows={5}
            {...field}
          />
          {lists?.(rich)}
        </div>
      </div>
    );
  }

  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <EventStoreProvider>
        <NostrProvider relaySets={NO_RELAYS}>
          <AppProvider storageKey="composer-test">
            <TestComposer />
          </AppProvider>
        </NostrProvider>
      </EventStoreProvider>
    </QueryClientProvider>,
  );
  const box = screen.getByRole('textbox', { name: 'Message' });
  return {
    screen,
    box,
    field: box.element() as HTMLTextAreaElement,
    /** The text that would be sent. */
    canonical: () => canonical,
    setText: (next: string) => replaceText(next),
    rename,
  };
}
