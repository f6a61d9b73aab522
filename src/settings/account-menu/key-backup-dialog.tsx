import { BackupKeyDialog } from '#src/accounts/login/backup-key-dialog.tsx';
import { useActiveNsec } from '#src/accounts/login/current-user.ts';

export interface KeyBackupDialogProps {
  readonly onClose: () => void;
  /** The dialog then stands before a logout. */
  readonly onLogout?: (() => void) | undefined;
}

/** For the key of the active account, which takes a moment to open. */
export function KeyBackupDialog({ onClose, onLogout }: KeyBackupDialogProps) {
  const opened = useActiveNsec();
  return opened && <BackupKeyDialog open onOpenChange={onClose} {...opened} {...(onLogout && { onLogout })} />;
}
