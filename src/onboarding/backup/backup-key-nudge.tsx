import { BackupKeyDialog } from '#src/accounts/login/backup-key-dialog.tsx';
import { useActiveNsec } from '#src/accounts/login/current-user.ts';
import { snoozeKeyBackup } from '#src/accounts/login/key-backup-reminder.ts';

/** If the user closes it without saving, it appears again the next day. */
export function BackupKeyNudge() {
  const opened = useActiveNsec();
  return opened && <BackupKeyDialog open onOpenChange={() => snoozeKeyBackup(opened.pubkey)} {...opened} />;
}
