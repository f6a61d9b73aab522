import { useCurrentUser } from '#src/accounts/login/current-user.ts';

export const useNip04Supported = (): boolean => useCurrentUser().user?.signer.nip04 !== undefined;
