import type { ReactNode } from 'react';
import { Label } from './label.tsx';

export interface FieldProps {
  /** Of what is filled in. */
  readonly id: string;
  readonly label: ReactNode;
  /** At the end of the label's line. */
  readonly beside?: ReactNode;
  readonly children: ReactNode;
}

/** Something to fill in, with its name above. */
export const Field = ({ beside, children, id, label }: FieldProps) => (
  <div className="grid gap-1.5">
    <div className="flex items-center justify-between">
      <Label htmlFor={id}>{label}</Label>
      {beside}
    </div>
    {children}
  </div>
);
