import { Smile, X } from 'lucide-react';
import { useRef, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PopoverOnDemand } from '#src/shell/ui/overlays/popover-on-demand.tsx';
import { EDITOR_MESSAGES } from './editor-messages.ts';

interface EmojiButtonProps {
  readonly value: string | undefined;
  readonly onChange: (emoji: string | undefined) => void;
}

export function EmojiButton({ onChange, value }: EmojiButtonProps) {
  const { formatMessage } = useAppIntl();
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const label = formatMessage(EDITOR_MESSAGES.emoji);
  return (
    <div className="flex flex-none items-center">
      <IconButton ref={button} label={label} aria-haspopup="dialog" onClick={() => setOpen(true)}>
        {value ? <span className="text-lg">{value}</span> : <Smile />}
      </IconButton>
      {isOpen && (
        <PopoverOnDemand
          modal
          anchor={button}
          open
          onOpenChange={setOpen}
          aria-label={label}
          className="h-[min(360px,55dvh)] w-[min(20rem,90vw)] p-0"
        >
          <EmojiPicker
            countUsage={false}
            onSelect={(picked) => {
              if (picked.type === 'native') onChange(picked.emoji);
              setOpen(false);
            }}
          />
        </PopoverOnDemand>
      )}
      {value && (
        <IconButton label={formatMessage(COMMON_MESSAGES.remove)} onClick={() => onChange(undefined)}>
          <X className="size-4" />
        </IconButton>
      )}
    </div>
  );
}
