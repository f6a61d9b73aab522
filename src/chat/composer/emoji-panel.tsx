import { useEffect, useEffectEvent, useRef, type RefObject } from 'react';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { AskedPart } from '#src/shell/ui/asked-part.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Spinner } from '#src/shell/ui/spinner.tsx';
import { useMountTransition } from './use-mount-transition.ts';

export interface EmojiPanelProps {
  readonly open: boolean;
  /** The button that opens it, which closes it too. */
  readonly opener: RefObject<HTMLElement | null>;
  readonly onClose: () => void;
  readonly onInsert: (text: string) => void;
}

/** All emoji, below the text box. A press anywhere else closes it. */
export function EmojiPanel({ onClose, onInsert, open, opener }: EmojiPanelProps) {
  const { emojis } = useCustomEmojis();
  const { mounted, visible } = useMountTransition(open);
  const panel = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  useAndroidBack(
    () => {
      onClose();
      return true;
    },
    open,
    'overlay',
  );
  useEffect(() => {
    if (!open) return undefined;
    const onPress = ({ target }: PointerEvent) => {
      const isInside = target instanceof Node && [panel, opener].some(({ current }) => current?.contains(target));
      if (!isInside) close();
    };
    // The text box answers for its own keys.
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      close();
      opener.current?.focus();
    };
    document.addEventListener('pointerdown', onPress);
    document.addEventListener('keydown', onKey);
    return () => {
      document.removeEventListener('pointerdown', onPress);
      document.removeEventListener('keydown', onKey);
    };
  }, [open, opener]);

  if (!mounted) return null;
  return (
    <div
      ref={panel}
      inert={!open}
      className={cn(
        'grid grid-rows-[0fr] opacity-0 transition-[grid-template-rows,opacity] duration-200 ease-out',
        // The picker's headings cover what scrolls below them with the colour of menus.
        '[--popover:var(--secondary)]',
        visible && 'grid-rows-[1fr] opacity-100',
      )}
    >
      <div className="min-h-0 overflow-hidden">
        <AskedPart place={<EmojiPickerPlace />} onFailure={onClose}>
          <EmojiPicker
            customEmojis={emojis}
            onSelect={(picked) => onInsert(picked.type === 'custom' ? `:${picked.shortcode}:` : picked.emoji)}
          />
        </AskedPart>
      </div>
    </div>
  );
}

const EmojiPickerPlace = () => (
  <div className="grid h-[min(360px,55dvh)] place-items-center">
    <Spinner className="size-5" />
  </div>
);
