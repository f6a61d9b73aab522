import type { RefObject } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import type { Edit } from '../text/model/types.ts';
import { CompletionList } from './completion-list.tsx';
import { useEmojiData } from './use-emoji-data.ts';
import { CUSTOM_ID_PREFIX, findShortcodeStart, type EmojiSuggestion } from './emoji-shortcodes.ts';
import { searchEmojiShortcodes } from './search-emoji-shortcodes.ts';
import { useTypedQuery, type TypedQuery } from './use-typed-query.ts';

const LABEL = { id: 'emojiShortcodeAutocomplete.label', defaultMessage: 'Emoji' };
const MIN_QUERY = 2;
const MAX_QUERY = 32;

export interface EmojiShortcodeAutocompleteProps {
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** The text in the text area. */
  readonly content: string;
  readonly onInsertEmoji: (edit: Edit) => void;
}

/** Suggests emoji while a shortcode is typed after a colon. */
export function EmojiShortcodeAutocomplete({ textareaRef, content, onInsertEmoji }: EmojiShortcodeAutocompleteProps) {
  const { formatMessage } = useAppIntl();
  const { emojis } = useCustomEmojis();
  const state = useTypedQuery({ textareaRef, content, find: findTypedShortcode });
  const { open, close } = state;
  const data = useEmojiData(open !== undefined);

  const choose = ({ id, native }: EmojiSuggestion) => {
    if (!open) return;
    const custom = emojis.find(({ shortcode }) => id === CUSTOM_ID_PREFIX + shortcode);
    const replacement = custom ? `:${custom.shortcode}: ` : (native ?? '');
    onInsertEmoji({ start: open.start, end: open.start + open.query.length + 1, replacement });
    close();
  };
  const suggestions = open ? searchEmojiShortcodes(open.query, emojis, data) : [];
  return (
    <CompletionList
      textareaRef={textareaRef}
      state={state}
      label={formatMessage(LABEL)}
      marker="data-emoji-item"
      className="max-h-70"
      completions={suggestions.map((suggestion) => ({
        key: suggestion.id,
        row: <EmojiRow suggestion={suggestion} />,
        choose: () => choose(suggestion),
      }))}
    />
  );
}

function findTypedShortcode(text: string, caret: number): TypedQuery | undefined {
  const start = findShortcodeStart(text, caret);
  const query = start < 0 ? '' : text.slice(start + 1, caret);
  const isShortcode = query.length >= MIN_QUERY && query.length <= MAX_QUERY && !query.includes(':');
  return isShortcode ? { start, query } : undefined;
}

function EmojiRow({ suggestion: { id, name, native, customUrl } }: { readonly suggestion: EmojiSuggestion }) {
  return (
    <>
      <span aria-hidden className="grid size-6 flex-none place-items-center text-lg">
        {customUrl ? <CustomEmojiImage name={name} url={customUrl} className="size-6 object-contain" /> : native}
      </span>
      <span className="truncate">:{customUrl ? name : id}:</span>
    </>
  );
}
