import { KeyRound } from 'lucide-react';
import { useState } from 'react';
import { BackupKeyDialog } from '#src/accounts/login/backup-key-dialog.tsx';
import { useActiveNsec } from '#src/accounts/login/current-user.ts';
import { useKeyBackupRemindAt } from '#src/accounts/login/key-backup-reminder.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';

const MESSAGES = messageDescriptorMap({
  hint: { id: 'apply.form.saveKeyHint', defaultMessage: "Without your key you won't see the answer." },
  save: { id: 'apply.form.saveKey', defaultMessage: 'Save key' },
});

/** Only shown for an account that was created here and hasn't been backed up yet. */
export function SaveKeyButton({ withHint = false }: { readonly withHint?: boolean }) {
  const { formatMessage } = useAppIntl();
  const login = useActiveNsec();
  const isPending = useKeyBackupRemindAt(login?.pubkey) !== null;
  const [isOpen, setOpen] = useState(false);
  if (!login || !(isPending || isOpen)) return null;
  return (
    <div className="flex flex-wrap items-center justify-center gap-x-2 text-sm">
      {withHint && <span className="text-muted-foreground">{formatMessage(MESSAGES.hint)}</span>}
      <Button variant="ghost" size="small" icon={<KeyRound className="size-4" />} onClick={() => setOpen(true)}>
        {formatMessage(MESSAGES.save)}
      </Button>
      <BackupKeyDialog open={isOpen} onOpenChange={setOpen} {...login} />
    </div>
  );
}
