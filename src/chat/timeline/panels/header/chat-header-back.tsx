'use no memo';

import { ArrowLeft } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

const BACK = messageDescriptor({ id: 'chatHeader.back', defaultMessage: 'Back to channels' });

export interface ChatHeaderBackProps {
  readonly onClick: () => void;
  readonly label?: string | undefined;
  /** Also show the button while the list that it leads back to is visible. */
  readonly desktop?: boolean;
}

export function ChatHeaderBack({ onClick, label, desktop = false }: ChatHeaderBackProps) {
  const { formatMessage } = useAppIntl();
  return (
    <IconButton
      label={label ?? formatMessage(BACK)}
      onClick={onClick}
      className={cn('touch:size-11', !desktop && 'sidebar:hidden')}
    >
      <ArrowLeft aria-hidden />
    </IconButton>
  );
}
