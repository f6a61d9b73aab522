import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { useDm17HistoryIncomplete } from '../inbox/use-dm17-history.ts';

interface OlderSide {
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
}

/** Loads older messages of both kinds together. */
export function useOlderMessages(legacy: OlderSide, dm17: OlderSide & { readonly isCut: boolean }) {
  const { user } = useCurrentUser();
  const isIncomplete = useDm17HistoryIncomplete() === true;
  const [silent, setSilent] = useState({ legacy: false, dm17: false });
  return {
    /**
     * The sides from which older messages are expected. A side whose last page was empty no longer holds back the
     * other.
     */
    expected: { legacy: legacy.hasMore && !silent.legacy, dm17: (dm17.isCut || isIncomplete) && !silent.dm17 },
    paging: {
      loadOlder: async (): Promise<number> => {
        const load = async (side: OlderSide) => (side.hasMore ? side.loadOlder() : 0);
        const [fromLegacy, from17] = await Promise.all([load(legacy), load(dm17)]);
        setSilent({ legacy: fromLegacy === 0, dm17: from17 === 0 });
        return fromLegacy + from17;
      },
      olderMayPrompt: user !== undefined && needsDecryptConsent(user.method),
      hasMore: legacy.hasMore || dm17.hasMore,
      isLoadingOlder: legacy.isLoadingOlder || dm17.isLoadingOlder,
    },
  };
}
