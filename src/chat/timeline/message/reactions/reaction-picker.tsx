'use no memo';

import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';

/** The classes of the popover around the picker. */
export const PICKER_BOX =
  'h-[min(360px,55dvh)] max-h-(--available-height) w-[min(20rem,90vw)] max-w-(--available-width) overflow-hidden p-0';

export interface ReactionPickerProps {
  /** For a custom emoji, the key is its shortcode between colons and `url` its image. */
  readonly onPick: (key: string, url?: string) => void;
  /** Whether a pick counts towards the frequently used emoji. Defaults to true. */
  readonly countUsage?: boolean;
}

/** A picker for all emoji. It counts the use of a picked emoji itself. */
export function ReactionPicker({ onPick, countUsage }: ReactionPickerProps) {
  const { emojis } = useCustomEmojis();
  return (
    <AskedPart>
      <EmojiPicker
        customEmojis={emojis}
        countUsage={countUsage}
        onSelect={(picked) =>
          picked.type === 'custom' ? onPick(`:${picked.shortcode}:`, picked.url) : onPick(picked.emoji)
        }
      />
    </AskedPart>
  );
}
