import type { LucideIcon } from 'lucide-react';

/** Something in the header of a group that opens and closes a bar below it. Where there is no room it goes into the menu. */
export interface HeaderControl {
  readonly icon: LucideIcon;
  /** What the bar holds. */
  readonly name: string;
  /** What a press does now. */
  readonly label: string;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}
