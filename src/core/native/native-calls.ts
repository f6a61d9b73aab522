// Direct calls for which the Android shell rings before the page knows of them. A call's secrets are passed on to the
// call and never stored.
import { isAndroid } from '../config/platform.ts';
import { isNativePluginAvailable, nativePlugin } from './native-plugin.ts';
import { NOTIFICATION_PLUGIN } from './notification-service.ts';

interface CallSecret {
  readonly peer?: string;
  readonly secret?: string;
  readonly broker?: string;
}

const service = nativePlugin<{
  consumeCallAnswer(options: { callId: string; token: string }): Promise<CallSecret | undefined>;
  peekCallRing(options: { callId: string }): Promise<(CallSecret & { readonly createdAtMs?: number }) | undefined>;
  setCallPeer(options: { peer: string }): Promise<void>;
  dismissCallRing(options: { callId: string }): Promise<void>;
}>(NOTIFICATION_PLUGIN);

export interface NativeCallAnswer {
  readonly peer: string;
  readonly secretHex: string;
  readonly broker: string;
}
export interface NativeCallRing extends NativeCallAnswer {
  readonly createdAtMs: number;
}

const ringsNatively = (): boolean => isAndroid() && isNativePluginAvailable(NOTIFICATION_PLUGIN);

/** The call that the user answered on the lock screen. It is returned only once. */
export async function takeNativeCallAnswer(callId: string, token: string): Promise<NativeCallAnswer | null> {
  if (!ringsNatively()) return null;
  const answer = await service.consumeCallAnswer({ callId, token }).catch(() => undefined);
  if (!answer?.peer || !answer.secret || !answer.broker) return null;
  return { peer: answer.peer, secretHex: answer.secret, broker: answer.broker };
}

export async function peekNativeCallRing(callId: string): Promise<NativeCallRing | null> {
  if (!ringsNatively()) return null;
  const ring = await service.peekCallRing({ callId }).catch(() => undefined);
  if (!ring?.peer || !ring.secret || !ring.broker || !ring.createdAtMs) return null;
  return { peer: ring.peer, secretHex: ring.secret, broker: ring.broker, createdAtMs: ring.createdAtMs };
}

/** The peer of the current call, so that the service doesn't ring for it. */
export function setNativeCallPeer(peer?: string): void {
  if (ringsNatively()) service.setCallPeer({ peer: peer ?? '' }).catch(() => {}); // At worst it rings once too often.
}

export function dismissNativeCallRing(callId: string): void {
  if (ringsNatively()) service.dismissCallRing({ callId }).catch(() => {}); // The ringing ends by itself.
}
