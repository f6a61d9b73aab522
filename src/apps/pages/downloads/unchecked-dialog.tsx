import { ShieldQuestionMark } from 'lucide-react';
import { APP_NAME } from '#src/core/config/build-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ReleaseAsset } from '#src/shell/updates/app-releases.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { CopyBlock } from './copy-block.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'downloadsPage.unchecked.title', defaultMessage: "This file can't be checked" },
  unread: {
    id: 'downloadsPage.unchecked.unread',
    defaultMessage:
      "{app} couldn't read {file} from its server, so nobody has checked it. Download it with your browser, and open it only if its SHA-256 is this one:",
  },
  noHash: {
    id: 'downloadsPage.unchecked.noHash',
    defaultMessage: 'The release names no hash for {file}. So nobody can tell whether its server has the right file.',
  },
  copyHash: { id: 'downloadsPage.unchecked.copyHash', defaultMessage: 'Copy SHA-256' },
  download: { id: 'downloadsPage.unchecked.download', defaultMessage: 'Download unchecked' },
});

interface UncheckedDialogProps {
  readonly asset: ReleaseAsset;
  readonly onClose: () => void;
}

/** Stays open after the download has started, because the user still needs the hash. */
export function UncheckedDialog({ asset: { filename: file, hash, url }, onClose }: UncheckedDialogProps) {
  const { formatMessage } = useAppIntl();
  const title = formatMessage(MESSAGES.title);
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={title}>
        <ChromeDialogHeader
          icon={<ShieldQuestionMark />}
          tone="warning"
          title={title}
          description={formatMessage(hash ? MESSAGES.unread : MESSAGES.noHash, { app: APP_NAME, file })}
        />
        {hash && <CopyBlock lines={[hash]} label={formatMessage(MESSAGES.copyHash)} />}
        <ChromeDialogFooter>
          <Button onClick={onClose}>{formatMessage(COMMON_MESSAGES.close)}</Button>
          <a
            href={url}
            download={file}
            target="_blank"
            rel="noopener noreferrer"
            className={cn(buttonClass(), 'text-center')}
          >
            {formatMessage(MESSAGES.download)}
          </a>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}
