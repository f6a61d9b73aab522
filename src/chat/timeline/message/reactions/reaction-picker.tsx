'use no memo';

import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';

/** For the popover around it. */
export const PICKER_BOX =
  'h-[min(360px,55dvh)] max-h-(--available-height) w-[min(20rem,90vw)] max-w-(--available-width) overflow-hidden p-0';

export interface ReactionPickerProps {
  /** A custom emoji comes as its shortcode between colons, with its image. */
  readonly onPick: (key: string, url?: string) => void;
  /** Whether a pick counts as a use of the emoji; it does unless said otherwise. */
  readonly countUsage?: boolean;
}

/** Any emoji there is. What is picked is counted already. */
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
