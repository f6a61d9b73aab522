'use no memo';

import { EyeOff } from 'lucide-react';
import type { SyntheticEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';

const MESSAGES = messageDescriptorMap({
  spoiler: { id: 'lightbox.spoiler', defaultMessage: 'SPOILER' },
  reveal: { id: 'lightbox.revealSpoiler', defaultMessage: 'Reveal spoiler' },
});

export interface SpoilerCoverProps {
  /** The parent has to remove the cover. */
  readonly onReveal: () => void;
  readonly compact?: boolean;
}

/** Covers media that its sender has marked as a spoiler. */
export function SpoilerCover({ onReveal, compact = false }: SpoilerCoverProps) {
  const { formatMessage } = useAppIntl();
  const reveal = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onReveal();
  };
  return (
    <span
      role="button"
      tabIndex={0}
      aria-label={formatMessage(MESSAGES.reveal)}
      className="absolute inset-0 z-1 grid place-items-center bg-black/40 backdrop-blur-2xl -outline-offset-2"
      onClick={reveal}
      onKeyDown={(event) => (event.key === 'Enter' || event.key === ' ') && reveal(event)}
      // Must not start a long press or swipe on the elements around it.
      onPointerDown={(event) => event.stopPropagation()}
    >
      <span
        className={cn(
          'flex items-center gap-1.5 rounded-full bg-black/60 font-semibold tracking-wide text-white',
          compact ? 'px-2 py-0.5 text-2xs' : 'px-3 py-1.5 text-xs',
        )}
      >
        {!compact && <EyeOff className="size-4" />}
        {formatMessage(MESSAGES.spoiler)}
      </span>
    </span>
  );
}
