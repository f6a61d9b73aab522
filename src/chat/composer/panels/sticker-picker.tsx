import { Sticker } from 'lucide-react';
import { useId, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import type { CustomEmoji, EmojiSection } from '#src/personal/emoji/custom-emojis.ts';
import { groupCustomEmojiSections } from '#src/personal/emoji/custom-emoji-sections.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { useSearchFocus } from './use-search-focus.ts';

const MESSAGES = messageDescriptorMap({
  noPacks: { id: 'stickerPicker.noPacks', defaultMessage: 'No sticker packs yet' },
  noPacksHint: {
    id: 'stickerPicker.noPacksHint',
    defaultMessage: 'Add emoji packs to your profile to use stickers',
  },
  search: { id: 'stickerPicker.search', defaultMessage: 'Search stickers' },
  noResults: { id: 'stickerPicker.noResults', defaultMessage: 'No stickers found' },
  noResultsHint: { id: 'stickerPicker.noResultsHint', defaultMessage: 'Try a different search term' },
  workspace: { id: 'stickerPicker.workspace', defaultMessage: 'Workspace' },
  custom: { id: 'stickerPicker.custom', defaultMessage: 'Custom' },
});

export interface StickerPickerProps {
  readonly customEmojis: readonly CustomEmoji[];
  readonly onSelect: (emoji: CustomEmoji) => void;
  /** Focuses the search field. */
  readonly autoFocus?: boolean;
}

/** The user's custom emoji as large pictures, grouped by their pack. */
export function StickerPicker({ customEmojis, onSelect, autoFocus = true }: StickerPickerProps) {
  const { formatMessage } = useAppIntl();
  const box = useSearchFocus(autoFocus);
  const [text, setText] = useState('');
  const query = text.trim().toLowerCase();
  const found = customEmojis.filter(({ shortcode }) => shortcode.toLowerCase().includes(query));
  return (
    <div ref={box} className="flex h-[min(360px,55dvh)] flex-col">
      {customEmojis.length === 0 ? (
        <Nothing title={formatMessage(MESSAGES.noPacks)} hint={formatMessage(MESSAGES.noPacksHint)} />
      ) : (
        <>
          <div className="p-2">
            <SearchField value={text} onChange={setText} placeholder={formatMessage(MESSAGES.search)} />
          </div>
          <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain px-2 pb-2">
            {found.length === 0 && (
              <Nothing title={formatMessage(MESSAGES.noResults)} hint={formatMessage(MESSAGES.noResultsHint)} />
            )}
            {groupCustomEmojiSections(found).map((section) => (
              <StickerSection key={section.key} section={section} onSelect={onSelect} />
            ))}
          </div>
        </>
      )}
    </div>
  );
}

interface StickerSectionProps extends Pick<StickerPickerProps, 'onSelect'> {
  readonly section: EmojiSection;
}

function StickerSection({ section: { emojis, name, source }, onSelect }: StickerSectionProps) {
  const { formatMessage } = useAppIntl();
  const headingId = useId();
  return (
    <div role="group" aria-labelledby={headingId}>
      <h3 id={headingId} className="truncate px-1 py-1.5 text-xs font-medium text-muted-foreground">
        {source === 'workspace' ? formatMessage(MESSAGES.workspace) : name || formatMessage(MESSAGES.custom)}
      </h3>
      <div className="grid grid-cols-4 gap-1">
        {emojis.map((emoji) => (
          <button
            key={emoji.shortcode}
            type="button"
            data-tip={emoji.shortcode}
            aria-label={emoji.shortcode}
            className="grid aspect-square max-h-28 w-full place-items-center rounded-md p-2 hover:bg-wash-2"
            onClick={() => onSelect(emoji)}
          >
            <CustomEmojiImage
              name={emoji.shortcode}
              url={emoji.url}
              className="size-full min-h-0 object-contain"
              fallback={<span className="truncate text-xs">{emoji.shortcode}</span>}
            />
          </button>
        ))}
      </div>
    </div>
  );
}

const Nothing = ({ title, hint }: { readonly title: string; readonly hint: string }) => (
  <EmptyState icon={<Sticker />}>
    <span className="block font-medium text-foreground">{title}</span>
    {hint}
  </EmptyState>
);
