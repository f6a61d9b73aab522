import { createContext, type ReactNode } from 'react';

export interface StatusDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Draws the dialog in which somebody tells others how they are. The layout fills it in; without it there is none. */
export const StatusDialogContext = createContext<((props: StatusDialogProps) => ReactNode) | undefined>(undefined);
