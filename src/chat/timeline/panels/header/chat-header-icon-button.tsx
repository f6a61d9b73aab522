'use no memo';

import type { LucideIcon } from 'lucide-react';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

export interface ChatHeaderIconButtonProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly tooltip?: string;
  /** For toggle buttons. */
  readonly pressed?: boolean | undefined;
  readonly disabled?: boolean;
  readonly className?: string;
  readonly onClick: () => void;
}

export function ChatHeaderIconButton(props: ChatHeaderIconButtonProps) {
  const { icon: Icon, label, tooltip = label, className, pressed, ...button } = props;
  return (
    <IconButton
      label={label}
      data-tip={tooltip}
      aria-pressed={pressed}
      className={cn('touch:size-11', className)}
      {...button}
    >
      <Icon aria-hidden />
    </IconButton>
  );
}
