import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/dialog.tsx';
import { useComingMessage } from './coming-page.tsx';

export interface ComingDialogProps {
  readonly isOpen?: boolean;
  readonly onClose: () => void;
}

/** Stands in for every dialog of the program's frame that is still to come. */
export function ComingDialog({ isOpen = true, onClose }: ComingDialogProps) {
  const message = useComingMessage();
  return (
    <Dialog open={isOpen} onOpenChange={onClose}>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle className="pe-8 touch:pe-10">{message}</DialogTitle>
      </DialogContent>
    </Dialog>
  );
}
