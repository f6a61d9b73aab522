import type { PushIdentity } from '../service/push-identity.ts';

/** What it takes to subscribe in this browser. */
export interface WebPushSession {
  readonly registration: ServiceWorkerRegistration;
  readonly identity: PushIdentity;
  readonly options: { readonly userVisibleOnly: true; readonly applicationServerKey: Uint8Array<ArrayBuffer> };
}
