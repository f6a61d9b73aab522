import { useSyncExternalStore } from 'react';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useRelayKey } from '#src/groups/data/use-relay-key.ts';
import type { GroupPartProps } from '#src/groups/parts.ts';
import { useHeldCallStore } from '../../provider/held-call.ts';
import { peopleInRelayCall, watchRelayCalls } from '../../signals/relay-calls.ts';
import { useRelayLivekitSupport } from '../../signals/use-voice-token.ts';

const NOBODY: readonly Pubkey[] = [];

/** Whether a group supports calls: either the group says so, or its relay does for all of its groups. */
export function useCanHaveCall({ group, relayUrl }: GroupPartProps): boolean {
  const { data: isForAll = false } = useRelayLivekitSupport(group?.hasLivekit ? undefined : relayUrl);
  return group?.hasLivekit === true || isForAll;
}

/** Whether this device is in the group's call. Doesn't render again for other calls. */
export function useIsInGroupCall({ groupId, relayUrl }: Pick<GroupPartProps, 'groupId' | 'relayUrl'>): boolean {
  const { held, subscribe } = useHeldCallStore();
  return useSyncExternalStore(subscribe, () => {
    const { activeCall } = held();
    const isOfGroup = activeCall !== undefined && !activeCall.tavrine && !activeCall.dm;
    return isOfGroup && activeCall.relayUrl === relayUrl && activeCall.groupId === groupId;
  });
}

export function usePeopleInGroupCall(relayUrl: RelayUrl, groupId: string): readonly Pubkey[] {
  const { nostr } = useNostr();
  const relayKey = useRelayKey(relayUrl);
  const subscribe = (onChange: () => void) =>
    relayKey ? watchRelayCalls(nostr, relayUrl, relayKey, onChange) : () => {};
  return useSyncExternalStore(subscribe, () => (relayKey ? peopleInRelayCall(relayUrl, relayKey, groupId) : NOBODY));
}
