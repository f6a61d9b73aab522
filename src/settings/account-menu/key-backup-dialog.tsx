import { BackupKeyDialog } from '#src/accounts/login/backup-key-dialog.tsx';
import { useActiveNsec } from '#src/accounts/login/current-user.ts';

export interface KeyBackupDialogProps {
  readonly onClose: () => void;
  /** If set, the dialog is shown before a logout. */
  readonly onLogout?: (() => void) | undefined;
}

/** For the active account's key, which must be decrypted first. */
export function KeyBackupDialog({ onClose, onLogout }: KeyBackupDialogProps) {
  const opened = useActiveNsec();
  return opened && <BackupKeyDialog open onOpenChange={onClose} {...opened} {...(onLogout && { onLogout })} />;
}
