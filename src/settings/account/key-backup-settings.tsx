import { useQuery } from '@tanstack/react-query';
import { Check, Copy, Download, Eye, EyeOff, Share2, ShieldCheck, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { clearKeyBackupPending } from '#src/accounts/login/key-backup-reminder.ts';
import { type KeyLogin, openLoginSecret } from '#src/accounts/login/login-record.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { getDesktopSecretsStatus } from '#src/core/desktop/desktop-secrets.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';
import { shareTextOnPhone } from '#src/media/device/share.ts';
import { offerToBrowser } from '#src/onboarding/backup/browser-passwords.ts';
import { saveKeyFile } from '#src/onboarding/backup/save-key-file.ts';

const MESSAGES = messageDescriptorMap({
  warningTitle: { id: 'keyBackupSettings.warningTitle', defaultMessage: 'Keep this key secret' },
  warning: {
    id: 'keyBackupSettings.warning',
    defaultMessage:
      "It's the only way into your account, with no reset, and anyone who sees it controls your identity. Keep it in a password manager.",
  },
  secretKey: { id: 'keyBackupSettings.secretKey', defaultMessage: 'Secret key' },
  revealKey: { id: 'keyBackupSettings.revealKey', defaultMessage: 'Reveal secret key' },
  hideKey: { id: 'keyBackupSettings.hideKey', defaultMessage: 'Hide secret key' },
  revealFailed: {
    id: 'keyBackupSettings.revealFailed',
    defaultMessage: "This device can't open your secret key right now. Unlock it and try again.",
  },
  backUp: { id: 'keyBackupSettings.backUp', defaultMessage: 'Back up' },
  publicKey: { id: 'keyBackupSettings.publicKey', defaultMessage: 'Public key' },
  publicKeyDescription: {
    id: 'keyBackupSettings.publicKeyDescription',
    defaultMessage: 'Your public identity, safe to share with anyone.',
  },
  copyPublicKey: { id: 'keyBackupSettings.copyPublicKey', defaultMessage: 'Copy public key' },
  copyFailed: { id: 'keyBackupSettings.copyFailed', defaultMessage: 'Copy failed' },
  copyFailedDescription: {
    id: 'keyBackupSettings.copyFailedDescription',
    defaultMessage: 'Could not copy to the clipboard. Please select and copy it manually.',
  },
  shareTitle: { id: 'keyBackupSettings.shareTitle', defaultMessage: 'OSTREL secret key' },
  shareDialogTitle: { id: 'keyBackupSettings.shareDialogTitle', defaultMessage: 'Back up your secret key' },
  backupFailed: { id: 'keyBackupSettings.backupFailed', defaultMessage: 'Backup failed' },
  backupFailedDescription: {
    id: 'keyBackupSettings.backupFailedDescription',
    defaultMessage: 'Could not save the key. Please copy it manually.',
  },
});

const STORAGE = messageDescriptorMap({
  label: { id: 'keyBackupSettings.storage', defaultMessage: 'Storage on this device' },
  encrypted: {
    id: 'keyBackupSettings.storageEncrypted',
    defaultMessage: "Encrypted by your system's credential store.",
  },
  obfuscated: { id: 'keyBackupSettings.storageObfuscated', defaultMessage: 'Only obfuscated on disk.' },
  unencrypted: { id: 'keyBackupSettings.storageUnencrypted', defaultMessage: 'Stored unencrypted on this device.' },
  info: {
    id: 'keyBackupSettings.storageInfo',
    defaultMessage:
      'No system keyring was found, so your key is only obfuscated on disk. Installing a keyring (GNOME Keyring or KWallet) enables real encryption.',
  },
  isEncrypted: { id: 'keyBackupSettings.encrypted', defaultMessage: 'Encrypted' },
  notEncrypted: { id: 'keyBackupSettings.notEncrypted', defaultMessage: 'Not encrypted' },
});

const COPIED_MS = 2_000;
/** As long as the text form of a key. */
const MASK = '•'.repeat(63);

export interface KeyBackupSettingsProps {
  /** A login whose key is stored on this device. */
  readonly login: Extract<KeyLogin, { readonly type: 'nsec' }>;
}

/** Rows with an account's keys, and ways to back them up. The secret key is only decrypted on request. */
export function KeyBackupSettings({ login }: KeyBackupSettingsProps) {
  const { formatMessage } = useAppIntl();
  const { pubkey } = login;
  const npub = safeNpubEncode(pubkey) ?? pubkey;
  const [revealed, setRevealed] = useState<string>();
  const [copied, setCopied] = useBriefly<'secret' | 'public'>(COPIED_MS);

  const showFailure = (title: 'copyFailed' | 'backupFailed') =>
    toast({
      variant: 'destructive',
      title: formatMessage(MESSAGES[title]),
      description: formatMessage(MESSAGES[`${title}Description`]),
    });
  const copy = async (which: 'secret' | 'public') => {
    try {
      await copyText(which === 'secret' ? await openLoginSecret(login) : npub);
    } catch {
      showFailure('copyFailed');
      return;
    }
    if (which === 'secret') clearKeyBackupPending(pubkey);
    setCopied(which);
  };
  const backUp = async () => {
    try {
      const nsec = await openLoginSecret(login);
      if (isNativePlatform()) {
        await shareTextOnPhone({
          title: formatMessage(MESSAGES.shareTitle),
          text: nsec,
          dialogTitle: formatMessage(MESSAGES.shareDialogTitle),
        });
      } else {
        const { status } = await saveKeyFile(nsec);
        if (status === 'cancelled') return;
        if (status === 'failed') throw new Error('The key was not saved');
        void offerToBrowser(nsec);
      }
      clearKeyBackupPending(pubkey);
    } catch {
      showFailure('backupFailed');
    }
  };
  const toggle = async () => {
    try {
      setRevealed(revealed ? undefined : await openLoginSecret(login));
    } catch {
      toast({ variant: 'destructive', title: formatMessage(MESSAGES.revealFailed) });
    }
  };

  return (
    <>
      <SettingsRow>
        <div className="hatch flex gap-3 p-3 ps-5 text-sm">
          <TriangleAlert aria-hidden className="size-4 shrink-0" />
          <div>
            <p className="font-medium">{formatMessage(MESSAGES.warningTitle)}</p>
            <p className="text-muted-foreground">{formatMessage(MESSAGES.warning)}</p>
          </div>
        </div>
      </SettingsRow>
      <SettingsRow>
        <div className="grid min-w-0 flex-1 gap-2">
          <span className="font-medium">{formatMessage(MESSAGES.secretKey)}</span>
          <div className="relative">
            <Input
              readOnly
              aria-label={formatMessage(MESSAGES.secretKey)}
              value={revealed ?? MASK}
              className="w-full pe-11 font-mono"
            />
            <IconButton
              label={formatMessage(revealed ? MESSAGES.hideKey : MESSAGES.revealKey)}
              className="absolute inset-y-0 end-1 my-auto"
              onClick={() => void toggle()}
            >
              {revealed ? <EyeOff /> : <Eye />}
            </IconButton>
          </div>
          <div className="grid grid-cols-2 gap-2">
            <Button icon={copied === 'secret' ? <Check /> : <Copy />} onClick={() => void copy('secret')}>
              {formatMessage(COMMON_MESSAGES.copy)}
            </Button>
            <Button icon={isNativePlatform() ? <Share2 /> : <Download />} onClick={() => void backUp()}>
              {formatMessage(MESSAGES.backUp)}
            </Button>
          </div>
        </div>
      </SettingsRow>
      {isDesktopShell() && <SecretStorageStatusRow />}
      <SettingsRow label={formatMessage(MESSAGES.publicKey)} description={formatMessage(MESSAGES.publicKeyDescription)}>
        <IconButton label={formatMessage(MESSAGES.copyPublicKey)} onClick={() => void copy('public')}>
          {copied === 'public' ? <Check /> : <Copy />}
        </IconButton>
      </SettingsRow>
    </>
  );
}

/** How securely the desktop shell stores the key. */
function SecretStorageStatusRow() {
  const { formatMessage } = useAppIntl();
  const { data: store } = useQuery({
    queryKey: ['desktop-secrets-status'],
    queryFn: getDesktopSecretsStatus,
    networkMode: 'always',
  });
  if (!store) return null;
  const isObfuscated = store.available && store.backend === 'basic_text';
  const isEncrypted = store.available && !isObfuscated;
  const mark = formatMessage(isEncrypted ? STORAGE.isEncrypted : STORAGE.notEncrypted);
  return (
    <SettingsRow
      label={formatMessage(STORAGE.label)}
      description={formatMessage(
        isEncrypted ? STORAGE.encrypted : isObfuscated ? STORAGE.obfuscated : STORAGE.unencrypted,
      )}
      info={isObfuscated && formatMessage(STORAGE.info)}
    >
      {isEncrypted ? (
        <ShieldCheck role="img" aria-label={mark} className="size-4 text-success" />
      ) : (
        <TriangleAlert role="img" aria-label={mark} className="size-4 text-warning" />
      )}
    </SettingsRow>
  );
}
