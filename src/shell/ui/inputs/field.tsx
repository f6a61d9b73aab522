import type { ReactNode } from 'react';
import { Label } from './label.tsx';

export interface FieldProps {
  /** The id of the input element. */
  readonly id: string;
  readonly label: ReactNode;
  /** Shown at the end of the label's line. */
  readonly beside?: ReactNode;
  readonly children: ReactNode;
}

/** An input with its label above. */
export const Field = ({ beside, children, id, label }: FieldProps) => (
  <div className="grid gap-1.5">
    <div className="flex items-center justify-between">
      <Label htmlFor={id}>{label}</Label>
      {beside}
    </div>
    {children}
  </div>
);
