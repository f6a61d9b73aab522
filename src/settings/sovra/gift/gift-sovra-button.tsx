import { Gift } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button, type ButtonSize } from '#src/shell/ui/inputs/button.tsx';
import { GiftSovraDialog } from './gift-sovra-dialog.tsx';
import '../sovra.css';

const LABEL = messageDescriptor({ id: 'giftSovra.button', defaultMessage: 'Gift Sovra' });

interface GiftSovraButtonProps {
  readonly size?: ButtonSize;
  readonly children?: ReactNode;
}

export function GiftSovraButton({ size = 'large', children }: GiftSovraButtonProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button
        variant="primary"
        size={size}
        icon={<Gift aria-hidden className="size-4" />}
        className="sovra-button"
        onClick={() => setIsOpen(true)}
      >
        {children ?? formatMessage(LABEL)}
      </Button>
      <GiftSovraDialog open={isOpen} onOpenChange={setIsOpen} />
    </>
  );
}
