import { type ReactNode, useMemo } from 'react';
import { ServerProfileContext, useServerProfileScope } from '#src/shell/ui/people/people-context.ts';
import { useServerProfileLabel } from './use-server-profile.ts';

export interface ServerScopeProviderProps {
  readonly relayUrl: string;
  readonly children: ReactNode;
}

/** Inside it, users are shown with their names on this relay. */
export function ServerScopeProvider({ children, relayUrl }: ServerScopeProviderProps) {
  const scope = useMemo(() => ({ relay: relayUrl, useServerProfile: useProfileHere }), [relayUrl]);
  return <ServerProfileContext value={scope}>{children}</ServerProfileContext>;
}

function useProfileHere(pubkey: string | undefined) {
  return useServerProfileLabel(useServerProfileScope(), pubkey, 'later').data ?? undefined;
}
