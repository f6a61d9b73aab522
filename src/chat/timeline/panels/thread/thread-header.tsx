import { Maximize2, Minimize2, X } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

const MESSAGES = messageDescriptorMap({
  expand: { id: 'threadPanel.expand', defaultMessage: 'Expand thread' },
  collapse: { id: 'threadPanel.collapse', defaultMessage: 'Collapse thread' },
  close: { id: 'threadPanel.close', defaultMessage: 'Close thread' },
});

export interface ThreadHeaderProps {
  readonly title: string;
  /** The number of visible replies. */
  readonly count: number;
  readonly expanded: boolean;
  readonly onExpand: (expanded: boolean) => void;
  readonly onClose: () => void;
}

export function ThreadHeader({ title, count, expanded, onExpand, onClose }: ThreadHeaderProps) {
  const { formatMessage } = useAppIntl();
  return (
    <header className="flex h-12 flex-none items-center gap-1 border-b border-chrome-divider ps-4 pe-2 touch:h-13 swipes:ps-3">
      <h2 className="min-w-0 flex-1 truncate text-base font-semibold">
        {title}
        {count > 0 && <span className="num text-muted-foreground"> · {count}</span>}
      </h2>
      {/* If no conversation is beside it, the thread already fills the width. */}
      <IconButton
        label={formatMessage(expanded ? MESSAGES.collapse : MESSAGES.expand)}
        onClick={() => onExpand(!expanded)}
        className="max-thread:hidden touch:size-11"
      >
        {expanded ? <Minimize2 aria-hidden /> : <Maximize2 aria-hidden />}
      </IconButton>
      <IconButton label={formatMessage(MESSAGES.close)} onClick={onClose} className="touch:size-11">
        <X aria-hidden />
      </IconButton>
    </header>
  );
}
