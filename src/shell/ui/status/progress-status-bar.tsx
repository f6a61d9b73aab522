import { cn } from '../cn.ts';

export interface ProgressStatusBarProps {
  readonly label: string;
  readonly done?: number | undefined;
  /** If undefined or 0, the bar is indeterminate. */
  readonly total?: number | undefined;
  readonly className?: string | undefined;
}

/** A progress bar that is also announced to screen readers. */
export function ProgressStatusBar({ className, done, label, total }: ProgressStatusBarProps) {
  const percent = total && done !== undefined ? Math.min(100, Math.round((done / total) * 100)) : undefined;
  return (
    <div
      role="status"
      aria-live="polite"
      className={cn('grid gap-1.5 text-center text-sm text-muted-foreground', className)}
    >
      {label}
      <div
        role="progressbar"
        aria-label={label}
        aria-valuenow={percent}
        aria-valuemin={0}
        aria-valuemax={100}
        className="h-1 overflow-hidden rounded-full bg-wash-2"
      >
        <div
          className={cn(
            'h-full bg-primary transition-[width] duration-300',
            percent === undefined && 'w-1/3 motion-safe:animate-sweep',
          )}
          style={percent === undefined ? undefined : { width: `${percent}%` }}
        />
      </div>
    </div>
  );
}
