// Direct calls that ring through the Android shell before the page has them. Secrets of a call pass through to the
// call itself and are kept nowhere.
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

/** The call that the person answered on the lock screen. It is handed out once. */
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

/** With whom the person talks now, so that the service does not ring for the same call. */
export function setNativeCallPeer(peer?: string): void {
  if (ringsNatively()) service.setCallPeer({ peer: peer ?? '' }).catch(() => {}); // At worst it rings once too often.
}

export function dismissNativeCallRing(callId: string): void {
  if (ringsNatively()) service.dismissCallRing({ callId }).catch(() => {}); // The ring ends by itself.
}
