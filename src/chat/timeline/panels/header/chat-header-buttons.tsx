import { ArrowLeft, type LucideIcon } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';

const BACK = messageDescriptor({ id: 'chatHeader.back', defaultMessage: 'Back to channels' });

export interface ChatHeaderBackProps {
  readonly onClick: () => void;
  readonly label?: string | undefined;
  /** Also beside the list that it leads back to. */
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

export interface ChatHeaderIconButtonProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly tooltip?: string;
  /** For what the button switches on and off. */
  readonly pressed?: boolean | undefined;
  readonly disabled?: boolean;
  readonly className?: string;
  readonly onClick: () => void;
}

export function ChatHeaderIconButton(props: ChatHeaderIconButtonProps) {
  const { icon: Icon, label, tooltip = label, pressed, disabled, className, onClick } = props;
  return (
    <IconButton
      label={label}
      data-tip={tooltip}
      aria-pressed={pressed}
      disabled={disabled}
      onClick={onClick}
      className={cn('touch:size-11', className)}
    >
      <Icon aria-hidden />
    </IconButton>
  );
}
