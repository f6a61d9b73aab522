import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { QRCode } from '#src/shell/ui/qr-code.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';

const MESSAGES = messageDescriptorMap({
  scan: {
    id: 'loginScreen.scanQr',
    defaultMessage: 'Scan with a signer app to log in, or copy the link if your signer is on this device.',
  },
  link: { id: 'loginScreen.connectLink', defaultMessage: 'Signer connect link' },
  copied: { id: 'loginScreen.linkCopied', defaultMessage: 'Link copied' },
  copiedDescription: { id: 'loginScreen.linkCopiedDescription', defaultMessage: 'Paste it into your signer app.' },
  copyFailed: { id: 'loginScreen.copyFailed', defaultMessage: 'Copy failed' },
  copyFailedDescription: {
    id: 'loginScreen.copyFailedDescription',
    defaultMessage: 'Could not copy to the clipboard. Select the link and copy it manually.',
  },
});

const APPROVED = {
  id: 'loginScreen.alreadyApproved',
  defaultMessage: 'Has your app already approved? Go back and paste its bunker:// link.',
};

const COPIED_MS = 2_000;

/**
 * Appears when the user returns from another app. If that was the signer, its answer may have been lost, because phones
 * cut the connections of hidden pages.
 */
export function ReturnHint() {
  const { formatMessage } = useAppIntl();
  const [hasReturned, setHasReturned] = useState(false);
  useEffect(() => {
    const onChange = () => document.visibilityState === 'visible' && setHasReturned(true);
    document.addEventListener('visibilitychange', onChange);
    return () => document.removeEventListener('visibilitychange', onChange);
  }, []);
  return hasReturned && <p className="text-center text-sm text-balance">{formatMessage(APPROVED)}</p>;
}

/** The link for a remote signer, as a QR code and for copying. */
export function SignerLink({ link }: { readonly link: string }) {
  const { formatMessage } = useAppIntl();
  const [isCopied, setIsCopied] = useBriefly<true>(COPIED_MS);

  const copy = async () => {
    try {
      await copyText(link);
    } catch {
      const [title, description] = [MESSAGES.copyFailed, MESSAGES.copyFailedDescription].map((text) =>
        formatMessage(text),
      );
      toast({ title, description, variant: 'destructive' });
      return;
    }
    setIsCopied(true);
    toast({ title: formatMessage(MESSAGES.copied), description: formatMessage(MESSAGES.copiedDescription) });
  };
  return (
    <>
      <span className="justify-self-center rounded-lg bg-white p-3">
        <QRCode value={link} size={180} />
      </span>
      <p className="text-center text-sm text-balance text-muted-foreground">{formatMessage(MESSAGES.scan)}</p>
      <div className="field">
        <input
          readOnly
          aria-label={formatMessage(MESSAGES.link)}
          value={link}
          onFocus={({ currentTarget }) => currentTarget.select()}
          className="h-full min-w-0 flex-1 ps-3 font-mono text-sm text-ellipsis outline-none"
        />
        <IconButton
          label={formatMessage(isCopied ? MESSAGES.copied : COMMON_MESSAGES.copyLink)}
          className="me-0.75 touch:me-0"
          onClick={() => void copy()}
        >
          {isCopied ? <Check /> : <Copy />}
        </IconButton>
      </div>
    </>
  );
}
