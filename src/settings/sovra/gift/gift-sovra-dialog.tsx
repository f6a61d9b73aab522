import { Check, Link, Send } from 'lucide-react';
import type { ReactNode } from 'react';
import { useCopied } from '#src/chat/render/content/use-copied.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { GiftBackdrop } from '#src/personal/sovra/celebration/gift-backdrop.tsx';
import { GiftBox } from '#src/personal/sovra/celebration/gift-box.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { useSovraGift } from './use-sovra-gift.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'giftSovra.dialogTitle', defaultMessage: 'Gift OSTREL Sovra' },
  body: { id: 'giftSovra.dialogBody', defaultMessage: 'Anyone with your link can claim it.' },
  sendToChat: { id: 'giftSovra.sendToChat', defaultMessage: 'Send to a chat' },
  copyLink: { id: 'giftSovra.copyLink', defaultMessage: 'Copy link' },
  copied: { id: 'giftSovra.copied', defaultMessage: 'Copied' },
});

interface GiftSovraDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

export function GiftSovraDialog({ open, onOpenChange }: GiftSovraDialogProps) {
  const { formatMessage } = useAppIntl();
  const { sendToChat, url } = useSovraGift();
  const { copy, isCopied } = useCopied(url ?? '');
  const send = () => {
    onOpenChange(false);
    sendToChat();
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="gap-0 p-0 sm:max-w-sm sm:p-0">
        <div className="relative isolate grid place-items-center py-10">
          <GiftBackdrop className="-z-1" />
          <GiftBox className="w-32" />
        </div>
        <div className="grid gap-1 px-5 pt-4 text-center">
          <DialogTitle className="chrome-title">{formatMessage(MESSAGES.title)}</DialogTitle>
          <DialogDescription>{formatMessage(MESSAGES.body)}</DialogDescription>
        </div>
        <div className="grid grid-cols-2 gap-3 p-5">
          <GiftActionTile icon={<Send />} label={formatMessage(MESSAGES.sendToChat)} onClick={send} />
          <GiftActionTile
            icon={isCopied ? <Check /> : <Link />}
            label={formatMessage(isCopied ? MESSAGES.copied : MESSAGES.copyLink)}
            onClick={() => url && copy()}
          />
        </div>
      </DialogContent>
    </Dialog>
  );
}

interface GiftActionTileProps {
  readonly icon: ReactNode;
  readonly label: string;
  readonly onClick: () => void;
}

const GiftActionTile = ({ icon, label, onClick }: GiftActionTileProps) => (
  <button
    type="button"
    className="grid min-h-28 place-content-center justify-items-center gap-2 rounded-lg border border-line bg-wash font-semibold transition-colors hover:bg-wash-2"
    onClick={onClick}
  >
    <span aria-hidden className="sovra-button grid size-11 place-items-center rounded-full text-primary-foreground">
      {icon}
    </span>
    {label}
  </button>
);
