// The browser has one address for push, whoever is signed in. An account that is left gives it up. Where that fails, the
// next account gets nothing at this address: its messages would go where the former one's did.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { WEB_PUSH_RETIREMENT_KEY } from '#src/core/names/storage-keys.ts';
import type { WebPushSession } from '../session/web-push-session.ts';
import type { IsCurrent, PrepareConfig } from './types.ts';
import { enableWorker, markWebPushDisabled } from './worker-switch.ts';

type Registration = Pick<ServiceWorkerRegistration, 'pushManager'>;

interface WebPushRetirement {
  readonly unsubscribeSucceeded: boolean;
  /** Absent until it is known which address is given up. */
  readonly endpointFingerprint?: string;
}

/** The browser's subscription under this device's key. Nothing when something newer was asked for. */
export async function ensureWebPushSubscription(
  { options, registration }: WebPushSession,
  given: PushSubscription | undefined,
  isCurrent: IsCurrent,
): Promise<PushSubscription | undefined> {
  const known = given ?? (await registration.pushManager.getSubscription());
  if (!isCurrent()) return undefined;
  // The page may have been closed while the former account gave it up.
  if (isOwed(known?.endpoint)) await retireWebPushEndpoint(registration);
  else if (known && hasServerKey(known, options.applicationServerKey)) return known;
  else if (known) await unsubscribe(known);
  if (!isCurrent()) return undefined;
  const subscription = await registration.pushManager.subscribe(options);
  if (isCurrent()) return subscription;
  await unsubscribe(subscription);
  return undefined;
}

/** A browser that doesn't tell the key is believed. */
export function hasServerKey({ options }: Pick<PushSubscription, 'options'>, key: Uint8Array): boolean {
  const own = options?.applicationServerKey;
  return !own || bytesToHex(new Uint8Array(own)) === bytesToHex(key);
}

/** For what is replaced anyway. */
export const unsubscribe = (subscription: PushSubscription): Promise<boolean> =>
  subscription.unsubscribe().catch(() => false);

let retiring: Promise<void> | undefined;

/** Gives the address up, and notes how far that came. It never fails. Whoever asks meanwhile waits for the same. */
export const retireWebPushEndpoint = (given?: Registration): Promise<void> =>
  (retiring ??= retire(given).finally(() => (retiring = undefined)));

async function retire(given: Registration | undefined): Promise<void> {
  await markWebPushDisabled();
  try {
    writeRetirement({ unsubscribeSucceeded: false });
    // Not the one that is `ready`: where there is no worker, nobody would ever leave.
    const registration = given ?? (await navigator.serviceWorker.getRegistration());
    const subscription = await registration?.pushManager.getSubscription();
    if (!subscription) return writeRetirement({ unsubscribeSucceeded: true });
    const endpointFingerprint = fingerprintOf(subscription.endpoint);
    writeRetirement({ unsubscribeSucceeded: false, endpointFingerprint });
    writeRetirement({ unsubscribeSucceeded: await subscription.unsubscribe(), endpointFingerprint });
  } catch {
    // The last note tells how far it came.
  } finally {
    await markWebPushDisabled();
  }
}

/** Lets the worker notify. False at an address that a former account could not give up. */
export async function activateWebPush(
  { endpoint }: Pick<PushSubscription, 'endpoint'>,
  prepareConfig: PrepareConfig,
  isCurrent: IsCurrent,
): Promise<boolean> {
  if (!isCurrent() || isOwed(endpoint)) return false;
  await prepareConfig(isCurrent);
  if (!isCurrent() || !(await enableWorker(isCurrent))) return false;
  writeLocal(WEB_PUSH_RETIREMENT_KEY, null);
  return true;
}

/** Whether a former account should have given this address up. Without a note of which one it was, any may be it. */
function isOwed(endpoint: string | undefined): boolean {
  const { endpointFingerprint, unsubscribeSucceeded = true } = readWebPushRetirement() ?? {};
  if (unsubscribeSucceeded) return false;
  return (
    endpointFingerprint === undefined || (endpoint !== undefined && endpointFingerprint === fingerprintOf(endpoint))
  );
}

function readWebPushRetirement(): WebPushRetirement | undefined {
  const { endpointFingerprint, unsubscribeSucceeded } = readLocalObject(WEB_PUSH_RETIREMENT_KEY) ?? {};
  if (typeof unsubscribeSucceeded !== 'boolean') return undefined;
  return { unsubscribeSucceeded, ...(typeof endpointFingerprint === 'string' && { endpointFingerprint }) };
}

const writeRetirement = (retirement: WebPushRetirement): void =>
  void writeLocal(WEB_PUSH_RETIREMENT_KEY, JSON.stringify(retirement));

const fingerprintOf = (endpoint: string): string => bytesToHex(sha256(utf8ToBytes(endpoint)));
