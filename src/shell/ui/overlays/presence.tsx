import { cn } from '../cn.ts';

export interface PresenceProps {
  readonly state: 'online' | 'away';
  /** The same in a word, for readers. */
  readonly label: string;
  readonly className?: string;
}

/** Beside an avatar in a box that is `relative flex`: filled is online, a ring is away. Offline has no mark. */
export const Presence = ({ state, label, className }: PresenceProps) => (
  <span data-state={state} className={cn('presence absolute -end-px -bottom-px', className)}>
    <span className="sr-only">{label}</span>
  </span>
);
