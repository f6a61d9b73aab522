import { Check, Copy, Download, Eye, KeyRound, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { copyText } from '#src/core/media/clipboard.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';
import { clearKeyBackupPending, useKeyBackupRemindAt } from './key-backup-reminder.ts';
import { saveSecretKey } from './key-backup.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'backupKeyDialog.title', defaultMessage: 'Back up your secret key' },
  heading: { id: 'backupKeyDialog.heading', defaultMessage: 'back up your secret key' },
  description: {
    id: 'backupKeyDialog.description',
    defaultMessage:
      'Your account lives only on this device. Save your key so you can sign in anywhere, and never lose it.',
  },
  later: { id: 'backupKeyDialog.later', defaultMessage: 'Later' },
  logoutTitle: { id: 'backupKeyDialog.logoutTitle', defaultMessage: 'Back up before logging out' },
  logoutHeading: { id: 'backupKeyDialog.logoutHeading', defaultMessage: 'back up before logging out' },
  logoutDescription: {
    id: 'backupKeyDialog.logoutDescription',
    defaultMessage: "Your key isn't backed up anywhere. Log out without it and this account is gone for good.",
  },
  logOutAnyway: { id: 'backupKeyDialog.logOutAnyway', defaultMessage: 'Log out anyway' },
  logOut: { id: 'backupKeyDialog.logOut', defaultMessage: 'Log out' },
  onlyLogin: { id: 'backupKeyDialog.onlyLogin', defaultMessage: 'This key is your only login' },
  noReset: {
    id: 'backupKeyDialog.noReset',
    defaultMessage: "There's no email or password, and it can't be reset. Anyone you share it with can act as you.",
  },
  showKey: { id: 'backupKeyDialog.showKey', defaultMessage: 'Show key' },
  copyKey: { id: 'backupKeyDialog.copyKey', defaultMessage: 'Copy key' },
  keyCopied: { id: 'backupKeyDialog.keyCopied', defaultMessage: 'Key copied' },
  saveKey: { id: 'backupKeyDialog.saveKey', defaultMessage: 'Save key' },
  copiedTitle: { id: 'backupKeyDialog.copiedToast.title', defaultMessage: 'Key copied' },
  copiedDescription: {
    id: 'backupKeyDialog.copiedToast.description',
    defaultMessage: 'Paste it somewhere safe, like a password manager.',
  },
  copyFailedTitle: { id: 'backupKeyDialog.copyFailed.title', defaultMessage: 'Copy failed' },
  copyFailedDescription: {
    id: 'backupKeyDialog.copyFailed.description',
    defaultMessage: 'Could not copy to the clipboard. Please select and copy it manually.',
  },
  savedTitle: { id: 'backupKeyDialog.saved.title', defaultMessage: 'Key saved' },
  savedDescription: {
    id: 'backupKeyDialog.saved.description',
    defaultMessage: "Saved to {location}. Keep it safe. It's your only login.",
  },
  saveFailedTitle: { id: 'backupKeyDialog.saveFailed.title', defaultMessage: "Couldn't save your key" },
  saveFailedDescription: {
    id: 'backupKeyDialog.saveFailed.description',
    defaultMessage: 'Saving failed. Reveal your key, copy it, and store it somewhere safe.',
  },
});

const COPIED_MS = 2_000;

export interface BackupKeyDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly nsec: string;
  readonly pubkey: string;
  /** If given, the dialog is shown before a logout and warns about it. */
  readonly onLogout?: () => void;
}

/** Lets the user save the secret key. Until then, an account created on this device exists nowhere else. */
export function BackupKeyDialog({ open, onOpenChange, ...props }: BackupKeyDialogProps) {
  const { formatMessage } = useAppIntl();
  const isBackedUp = useKeyBackupRemindAt(props.pubkey) === null;
  const logoutTitle = isBackedUp ? MESSAGES.logOut : MESSAGES.logoutTitle;
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent
        title={formatMessage(props.onLogout ? logoutTitle : MESSAGES.title)}
        onOpenAutoFocus={focusDialog}
      >
        <BackupKeyForm onClose={() => onOpenChange(false)} {...props} />
      </ChromeDialogContent>
    </Dialog>
  );
}

/** By default the first field gets the focus, with the secret key selected. */
function focusDialog(event: Event): void {
  event.preventDefault();
  (event.currentTarget as HTMLElement).focus();
}

interface BackupKeyFormProps extends Omit<BackupKeyDialogProps, 'open' | 'onOpenChange'> {
  readonly onClose: () => void;
}

/** Mounted only while the dialog is open, so the key is masked again each time. */
function BackupKeyForm({ nsec, pubkey, onLogout, onClose }: BackupKeyFormProps) {
  const { formatMessage } = useAppIntl();
  const [isSaving, setIsSaving] = useState(false);
  const [isBackedUp, setIsBackedUp] = useState(false);

  const finishBackup = () => {
    setIsBackedUp(true);
    clearKeyBackupPending(pubkey);
    if (!onLogout) onClose();
  };
  const save = async () => {
    setIsSaving(true);
    const result = await saveSecretKey(safeNpubEncode(pubkey) ?? pubkey, nsec);
    setIsSaving(false);
    if (result.status === 'cancelled') return;
    if (result.status === 'failed') {
      const description = formatMessage(MESSAGES.saveFailedDescription);
      toast({ title: formatMessage(MESSAGES.saveFailedTitle), description, variant: 'destructive' });
      return;
    }
    const description = formatMessage(MESSAGES.savedDescription, { location: result.location });
    toast({ title: formatMessage(MESSAGES.savedTitle), description });
    finishBackup();
  };

  return (
    <>
      {onLogout && isBackedUp ? (
        <ChromeDialogHeader icon={<KeyRound />} title={formatMessage(MESSAGES.logOut)} />
      ) : (
        <ChromeDialogHeader
          icon={<KeyRound />}
          tone={onLogout ? 'destructive' : 'primary'}
          title={formatMessage(onLogout ? MESSAGES.logoutHeading : MESSAGES.heading)}
          description={formatMessage(onLogout ? MESSAGES.logoutDescription : MESSAGES.description)}
        />
      )}
      <div className="flex flex-col gap-3">
        <div className="hatch flex gap-3 p-3 ps-5 text-sm">
          <TriangleAlert aria-hidden className="size-4 shrink-0" />
          <div>
            <p className="caps">{formatMessage(MESSAGES.onlyLogin)}</p>
            <p>{formatMessage(MESSAGES.noReset)}</p>
          </div>
        </div>
        <KeyField nsec={nsec} onCopied={finishBackup} />
        <Button
          size="large"
          variant={isBackedUp ? 'secondary' : 'primary'}
          icon={<Download />}
          busy={isSaving}
          onClick={() => void save()}
        >
          {formatMessage(isSaving ? COMMON_MESSAGES.saving : MESSAGES.saveKey)}
        </Button>
      </div>
      <ChromeDialogFooter>
        <Button variant="ghost" onClick={onClose}>
          {formatMessage(onLogout ? COMMON_MESSAGES.cancel : MESSAGES.later)}
        </Button>
        {onLogout && (
          <Button variant={isBackedUp ? 'primary' : 'destructive'} onClick={onLogout}>
            {formatMessage(isBackedUp ? MESSAGES.logOut : MESSAGES.logOutAnyway)}
          </Button>
        )}
      </ChromeDialogFooter>
    </>
  );
}

function KeyField({ nsec, onCopied }: { readonly nsec: string; readonly onCopied: () => void }) {
  const { formatMessage } = useAppIntl();
  const [isRevealed, setIsRevealed] = useState(false);
  const [isCopied, setIsCopied] = useBriefly<true>(COPIED_MS);

  const copy = async () => {
    try {
      await copyText(nsec);
    } catch {
      const description = formatMessage(MESSAGES.copyFailedDescription);
      toast({ title: formatMessage(MESSAGES.copyFailedTitle), description, variant: 'destructive' });
      return;
    }
    setIsCopied(true);
    toast({ title: formatMessage(MESSAGES.copiedTitle), description: formatMessage(MESSAGES.copiedDescription) });
    onCopied();
  };

  return (
    <div className="relative">
      <Input
        readOnly
        aria-label={formatMessage(MESSAGES.title)}
        type={isRevealed ? 'text' : 'password'}
        autoComplete="off"
        value={nsec}
        className="w-full pe-11 font-mono"
      />
      <div className="absolute inset-y-0 end-1 flex items-center">
        {isRevealed ? (
          <IconButton
            label={formatMessage(isCopied ? MESSAGES.keyCopied : MESSAGES.copyKey)}
            onClick={() => void copy()}
          >
            {isCopied ? <Check className="text-success" /> : <Copy />}
          </IconButton>
        ) : (
          <IconButton label={formatMessage(MESSAGES.showKey)} onClick={() => setIsRevealed(true)}>
            <Eye />
          </IconButton>
        )}
      </div>
    </div>
  );
}
