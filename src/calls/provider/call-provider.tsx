'use no memo';

import { useEffect, useMemo, useRef, useState, useSyncExternalStore, type ReactNode } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { ChatScope } from '#src/chat/timeline/room/chat-scope.ts';
import { CallStageContext } from '#src/chat/timeline/room/stage-contexts.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { ActiveCall } from '../types.ts';
import { createHeldCall, HeldCallContext } from './held-call.ts';

/** Everything that is needed during a call. Buttons that start one can preload it. */
export const OngoingCall = lazyPart('elsewhere', async () => (await import('./ongoing-call.tsx')).OngoingCall);

/** Holds the device's single call, which continues while the user navigates, and provides it to the whole page. */
export function CallProvider({ children }: { readonly children: ReactNode }) {
  const pubkey = useCurrentUser().user?.pubkey;
  const shell = useRef<HTMLDivElement>(null);
  const [store] = useState(createHeldCall);
  const held = useSyncExternalStore(store.subscribe, store.held);
  const { activeCall } = held;
  const { registerCallBarSlot, registerCallStageSlot } = store;
  const stage = useMemo(
    () => ({ scope: activeCall && scopeOf(activeCall), registerCallBarSlot, registerCallStageSlot }),
    [activeCall, registerCallBarSlot, registerCallStageSlot],
  );
  // Ends the call when the account changes.
  useEffect(() => store.end, [store, pubkey]);
  return (
    <HeldCallContext value={store}>
      <CallStageContext value={stage}>
        <div
          ref={shell}
          className="h-dvh overflow-clip pb-[max(0px,var(--call-bar-h,0px)-env(safe-area-inset-bottom))]"
        >
          {children}
        </div>
        {activeCall && pubkey && (
          <AskedPart onFailure={store.end}>
            <OngoingCall call={activeCall} held={held} shell={shell} store={store} />
          </AskedPart>
        )}
      </CallStageContext>
    </HeldCallContext>
  );
}

/** The conversation in which the call's stage is shown. */
function scopeOf({ dm, groupId, relayUrl, tavrine }: ActiveCall): ChatScope {
  if (tavrine) return { kind: 'tavrine', ...tavrine };
  return dm ? { kind: 'dm', conversation: dm.peer } : { kind: 'nip29', relayUrl: relayUrl as RelayUrl, groupId };
}
