import type { ReactNode } from 'react';

export interface GitRowProps {
  readonly icon: ReactNode;
  readonly children: ReactNode;
  /** A tooltip that explains the click. */
  readonly tip?: string;
  readonly isOpen?: boolean | undefined;
  readonly onClick?: () => void;
  /** Shown below the line. */
  readonly details?: ReactNode;
}

/** One line in the timeline for an activity. */
export function GitRow({ children, details, icon, isOpen, onClick, tip }: GitRowProps) {
  const line = (
    <>
      <span className="flex h-5 w-9 flex-none items-center justify-center">{icon}</span>
      <span className="line-clamp-3 min-w-0 wrap-anywhere">{children}</span>
    </>
  );
  const classes = 'flex max-w-full items-start gap-3 text-start text-sm text-muted-foreground';
  return (
    <div className="py-1 pe-6 ps-4 swipes:px-3">
      {onClick ? (
        <button
          type="button"
          data-tip={tip}
          aria-expanded={isOpen}
          className={`${classes} hover:text-foreground touch:min-h-9`}
          onClick={onClick}
        >
          {line}
        </button>
      ) : (
        <p className={classes}>{line}</p>
      )}
      {details && <div className="grid gap-1 ps-12">{details}</div>}
    </div>
  );
}
