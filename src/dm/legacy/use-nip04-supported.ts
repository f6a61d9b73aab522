import { useCurrentUser } from '#src/accounts/login/current-user.ts';

/** Whether the signed-in account can read and write old-style messages. */
export const useNip04Supported = (): boolean => useCurrentUser().user?.signer.nip04 !== undefined;
