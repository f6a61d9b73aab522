import type { LucideIcon } from 'lucide-react';

/** A button in a group's header that toggles a bar below it. It moves into the menu if there is no room. */
export interface HeaderControl {
  readonly icon: LucideIcon;
  /** What the bar contains. */
  readonly name: string;
  /** What pressing the button does now. */
  readonly label: string;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}
