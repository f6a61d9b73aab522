import type { ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useKeyBackupRemindAt } from '#src/accounts/login/key-backup-reminder.ts';

/** Whether the account's key exists only on this device. */
export function useIsKeyUnsaved(): boolean {
  const { user } = useCurrentUser();
  return useKeyBackupRemindAt(user?.method === 'nsec' ? user.pubkey : undefined) !== null;
}

export const IfKeyUnsaved = ({ children }: { readonly children: ReactNode }) => useIsKeyUnsaved() && children;
