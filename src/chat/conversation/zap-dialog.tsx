import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { ZapDialogImpl, type ZapDialogImplProps } from '#src/wallet/zaps/dialog/zap-dialog-impl.tsx';

const TITLE = messageDescriptor({ id: 'zapDialog.title', defaultMessage: 'Zap' });

/** The dialog to zap the author of a message. Loaded on demand together with the payment code. */
export function ZapDialog(props: ZapDialogImplProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Dialog open onOpenChange={props.onDone}>
      <DialogContent hideClose aria-describedby={undefined} className="max-w-[425px]">
        <DialogTitle className="sr-only">{formatMessage(TITLE)}</DialogTitle>
        <ZapDialogImpl {...props} />
      </DialogContent>
    </Dialog>
  );
}
