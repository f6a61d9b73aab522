// Android rings natively while the app is suspended, and then hands the call over.
import { useEffect } from 'react';
import { every, nowMs } from '#src/core/clock.ts';
import { isHex64, parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import {
  type NativeCallAnswer,
  peekNativeCallRing,
  setNativeCallPeer,
  takeNativeCallAnswer,
} from '#src/core/native/native-calls.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { onBeforeAccountExit } from '#src/accounts/login/account-exit.ts';
import { type DmCallOffer, openOffer } from './call-signals.ts';
import type { DirectCalls } from './direct-calls.ts';

/** Without a reminder, the native service forgets the current peer after a while. */
const REMIND_MS = 20_000;

/** `peer` is the person to whom the user is talking or whom they are calling. */
export function useNativeCalls(calls: DirectCalls, peer: Pubkey | undefined): void {
  useEffect(() => {
    setNativeCallPeer(peer);
    return peer && every(REMIND_MS, () => setNativeCallPeer(peer));
  }, [peer]);
  useEffect(() => {
    const forget = () => setNativeCallPeer();
    const release = onBeforeAccountExit(forget);
    return () => {
      release();
      forget();
    };
  }, []);

  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  useEffect(() => {
    const address = new URLSearchParams(search);
    const callId = address.get('call');
    if (!isHex64(callId)) return;
    // Prevents a reload or Back from accepting the call again.
    void navigate(pathname, { replace: true });
    void takeOver(calls, callId, address.get('answer'));
  }, [calls, navigate, pathname, search]);
}

async function takeOver(calls: DirectCalls, callId: string, token: string | null): Promise<void> {
  if (isHex64(token)) {
    const answer = await takeNativeCallAnswer(callId, token);
    const offer = answer && offerOf(callId, answer, nowMs());
    if (offer) calls.takeRing(offer);
    return;
  }
  const ring = await peekNativeCallRing(callId);
  const offer = ring && offerOf(callId, ring, ring.createdAtMs);
  if (offer) calls.showRing(offer);
}

function offerOf(callId: string, ring: NativeCallAnswer, createdAtMs: number): DmCallOffer | undefined {
  const peer = parsePubkey(ring.peer);
  return peer && openOffer(callId, ring.secretHex, ring.broker, { author: peer, peer, createdAtMs });
}
