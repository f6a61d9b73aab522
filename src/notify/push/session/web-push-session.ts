import type { PushIdentity } from '../service/push-identity.ts';

/** What is needed to subscribe in this browser. */
export interface WebPushSession {
  readonly registration: ServiceWorkerRegistration;
  readonly identity: PushIdentity;
  readonly options: { readonly userVisibleOnly: true; readonly applicationServerKey: Uint8Array<ArrayBuffer> };
}
