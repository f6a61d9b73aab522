import { ArrowDown, ArrowUp } from 'lucide-react';
import type { ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';

const MESSAGES = {
  toUnread: { id: 'messageTimeline.jumpToUnread', defaultMessage: 'Jump to unread' },
  toPresent: { id: 'messageTimeline.jumpToPresent', defaultMessage: 'Jump to present' },
};

interface JumpButtonProps {
  readonly onClick: () => void;
}

export function JumpToUnread({ onClick }: JumpButtonProps) {
  const { formatMessage } = useAppIntl();
  return (
    <FloatingButton className="top-3" icon={<ArrowUp aria-hidden className="size-4" />} onClick={onClick}>
      {formatMessage(MESSAGES.toUnread)}
    </FloatingButton>
  );
}

export function JumpToPresent({ onClick }: JumpButtonProps) {
  const { formatMessage } = useAppIntl();
  return (
    <FloatingButton className="bottom-3" icon={<ArrowDown aria-hidden className="size-4" />} onClick={onClick}>
      {formatMessage(MESSAGES.toPresent)}
    </FloatingButton>
  );
}

interface FloatingButtonProps extends JumpButtonProps {
  readonly className: string;
  readonly icon: ReactNode;
  readonly children: ReactNode;
}

/** Centred over the conversation, so that the messages beside it stay clickable. */
export const FloatingButton = ({ className, ...button }: FloatingButtonProps) => (
  <div className={cn('lift absolute left-1/2 z-10 -translate-x-1/2', className)}>
    <Button size="small" className="frame bg-popover" {...button} />
  </div>
);
