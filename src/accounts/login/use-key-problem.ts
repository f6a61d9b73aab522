import { useQuery } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import { openKey } from './create-signer.ts';
import { hasKey } from './login-record.ts';
import { getLogins, subscribeLogins } from './logins.ts';

/** Why this device can't read the key of the active login, as a text for the user. Null if it can or has none. */
export function useKeyProblem() {
  const [active] = useSyncExternalStore(subscribeLogins, getLogins);
  return useQuery({
    queryKey: ['key-problem', active?.id],
    queryFn: async () => {
      if (!active || !hasKey(active)) return null;
      return openKey(active).then(
        () => null,
        (error: Error) => error.message,
      );
    },
  });
}
