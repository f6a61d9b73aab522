import { createContext, type ReactNode } from 'react';

export interface StatusDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Renders the dialog to set one's own status. Provided by the layout; otherwise there is none. */
export const StatusDialogContext = createContext<((props: StatusDialogProps) => ReactNode) | undefined>(undefined);
