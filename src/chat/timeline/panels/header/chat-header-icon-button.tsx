'use no memo';

import type { LucideIcon } from 'lucide-react';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

export interface ChatHeaderIconButtonProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly tooltip?: string;
  /** For toggle buttons. */
  readonly pressed?: boolean | undefined;
  readonly onClick: () => void;
}

export function ChatHeaderIconButton(props: ChatHeaderIconButtonProps) {
  const { icon: Icon, label, tooltip = label, pressed, ...button } = props;
  return (
    <IconButton label={label} data-tip={tooltip} aria-pressed={pressed} className="touch:size-11" {...button}>
      <Icon aria-hidden />
    </IconButton>
  );
}
