import { Check, Copy, Share2 } from 'lucide-react';
import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { canShare } from '#src/media/device/can-share.ts';
import { shareLink } from '#src/media/device/share.ts';
import { qrColorsFromTheme } from '#src/shell/theme/qr-colors.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { QRCode } from '#src/shell/ui/qr-code.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { useCopied } from '#src/chat/render/content/use-copied.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'profileShareDialog.title', defaultMessage: 'Share your profile' },
  heading: { id: 'profileShareDialog.heading', defaultMessage: 'share your profile' },
  yourProfile: { id: 'profileShareDialog.yourProfile', defaultMessage: 'your profile' },
  qrAlt: { id: 'profileShareDialog.qrAlt', defaultMessage: 'Profile QR code' },
  shareTitle: { id: 'profileShareDialog.shareTitle', defaultMessage: '{name} on OSTREL' },
  shareText: { id: 'profileShareDialog.shareText', defaultMessage: 'Find me on OSTREL' },
});

export interface OwnDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The address of the user's public page, to scan or share. */
export function ProfileShareDialog({ open, onOpenChange }: OwnDialogProps) {
  const { formatMessage } = useAppIntl();
  const { user, metadata } = useCurrentUserProfile();
  const link = `${shareWebOrigin()}/${safeNpubEncode(user?.pubkey ?? '') ?? ''}`;
  const { copy, isCopied } = useCopied(link);
  const name = metadata?.name || metadata?.display_name || formatMessage(MESSAGES.yourProfile);
  const share = () =>
    void shareLink({
      title: formatMessage(MESSAGES.shareTitle, { name }),
      text: formatMessage(MESSAGES.shareText),
      url: link,
      dialogTitle: formatMessage(MESSAGES.title),
    });
  const CopyIcon = isCopied ? Check : Copy;
  if (!user) return null;
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)} aria-describedby={undefined}>
        <div className="grid justify-items-center gap-2 text-center">
          <PersonAvatar pubkey={user.pubkey} className="size-16" />
          <h2 className="chrome-title">{formatMessage(MESSAGES.heading)}</h2>
          <p className="text-balance text-muted-foreground">
            <AppMessage
              id="profileShareDialog.intro"
              defaultMessage="Scan or share this link to open <hl>{name}</hl> in OSTREL."
              values={{ name, hl: (parts) => <strong className="text-foreground">{parts}</strong> }}
            />
          </p>
        </div>
        <QRCode
          value={link}
          size={400}
          colors={qrColorsFromTheme()}
          alt={formatMessage(MESSAGES.qrAlt)}
          className="mx-auto size-64 rounded-lg"
        />
        <button type="button" className="field min-w-0 gap-2 px-3 font-mono text-sm" onClick={copy}>
          <span className="truncate">{link}</span>
          <CopyIcon aria-hidden className="ms-auto size-4 shrink-0" />
        </button>
        <div className="flex gap-2">
          <Button variant="primary" className="flex-1" onClick={copy}>
            {formatMessage(isCopied ? COMMON_MESSAGES.copied : COMMON_MESSAGES.copyLink)}
          </Button>
          {canShare() && (
            <IconButton label={formatMessage(COMMON_MESSAGES.share)} onClick={share}>
              <Share2 />
            </IconButton>
          )}
        </div>
      </ChromeDialogContent>
    </Dialog>
  );
}
