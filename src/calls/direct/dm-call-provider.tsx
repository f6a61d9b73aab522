import { useState, useSyncExternalStore, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { DmCallContext, NO_DM_CALLS } from '#src/dm/calls/dm-call-context.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useHeldCallStore } from '../provider/held-call.ts';
import type { DirectCalls, DirectCallState } from './direct-calls.ts';

const DirectCallService = lazyPart('page', async () => (await import('./direct-call-service.tsx')).DirectCallService);
const People = lazyPart('page', async () => (await import('./dm-call-people.tsx')).DmCallPeople);

const NOTHING: DirectCallState = {};
const watchNothing = () => () => {};

/** Provides the state of direct calls to conversations. The service itself loads after the page. */
export function DmCallProvider({ children }: { readonly children: ReactNode }) {
  const { user } = useCurrentUser();
  const call = useHeldCallStore();
  const { activeCall } = useSyncExternalStore(call.subscribe, call.held);
  const [calls, setCalls] = useState<DirectCalls>();
  const { incoming } = useSyncExternalStore(calls?.subscribe ?? watchNothing, calls?.state ?? (() => NOTHING));
  const value = calls
    ? {
        canCall: true,
        caller: incoming?.author,
        talkingWith: activeCall?.dm?.peer,
        startCall: calls.startCall,
        acceptCall: calls.accept,
        declineCall: calls.decline,
        People,
      }
    : NO_DM_CALLS;
  return (
    <DmCallContext value={value}>
      {children}
      {user && (
        <LaterPart>
          <DirectCallService key={user.pubkey} onReady={setCalls} />
        </LaterPart>
      )}
    </DmCallContext>
  );
}
