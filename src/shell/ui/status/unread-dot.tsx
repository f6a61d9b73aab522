import { cn } from '../cn.ts';

export interface UnreadDotProps {
  /** What it means, for readers: "Unread messages". */
  readonly label: string;
  readonly className?: string;
}

export const UnreadDot = ({ label, className }: UnreadDotProps) => (
  <span className={cn('size-2 flex-none rounded-full bg-ring', className)}>
    <span className="sr-only">{label}</span>
  </span>
);
