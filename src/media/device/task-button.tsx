import type { LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { IconButton, type IconButtonProps } from '#src/shell/ui/inputs/icon-button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';

export interface TaskButtonProps extends Omit<IconButtonProps, 'onClick'> {
  readonly icon: LucideIcon;
  /** The button is disabled until this resolves. It has to handle its own errors. */
  readonly task: () => Promise<void>;
}

/** An icon button for a longer task, such as saving a file. Elements around it don't receive its clicks. */
export function TaskButton({ icon: Icon, task, ...props }: TaskButtonProps) {
  const [isBusy, setIsBusy] = useState(false);
  const isSlow = useDelayedFlag(isBusy);
  return (
    <IconButton
      {...props}
      disabled={isBusy}
      aria-busy={isBusy}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        setIsBusy(true);
        void task().finally(() => setIsBusy(false));
      }}
    >
      {isSlow ? <Spinner className="size-5" /> : <Icon className="size-5" />}
    </IconButton>
  );
}
