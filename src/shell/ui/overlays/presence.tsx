export interface PresenceProps {
  readonly state: 'online' | 'away';
  /** The state as text, for screen readers. */
  readonly label: string;
}

/**
 * Shown at an avatar whose container has the classes `relative flex`: a filled dot for online, a ring for away. There
 * is no mark for offline.
 */
export const Presence = ({ state, label }: PresenceProps) => (
  <span data-state={state} className="presence absolute -end-px -bottom-px">
    <span className="sr-only">{label}</span>
  </span>
);
