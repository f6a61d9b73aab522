// The browser has one push address, whichever account is logged in. Logging out gives it up. If that fails, the next
// account doesn't use the address, which still belongs to the previous one.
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
  /** Undefined until the address is known. */
  readonly endpointFingerprint?: string;
}

/**
 * Resolves to the browser's subscription for this app's server key, or undefined if a newer request has replaced this
 * one.
 */
export async function ensureWebPushSubscription(
  { options, registration }: WebPushSession,
  given: PushSubscription | undefined,
  isCurrent: IsCurrent,
): Promise<PushSubscription | undefined> {
  const known = given ?? (await registration.pushManager.getSubscription());
  if (!isCurrent()) return undefined;
  // The page may have been closed before the previous account had given up the address.
  if (isOwed(known?.endpoint)) await retireWebPushEndpoint(registration);
  else if (known && hasServerKey(known, options.applicationServerKey)) return known;
  else if (known) await unsubscribe(known);
  if (!isCurrent()) return undefined;
  const subscription = await registration.pushManager.subscribe(options);
  if (isCurrent()) return subscription;
  await unsubscribe(subscription);
  return undefined;
}

/** Also true if the browser doesn't reveal the key. */
export function hasServerKey({ options }: Pick<PushSubscription, 'options'>, key: Uint8Array): boolean {
  const own = options?.applicationServerKey;
  return !own || bytesToHex(new Uint8Array(own)) === bytesToHex(key);
}

/** Ignores errors, because the subscription gets replaced anyway. */
export const unsubscribe = (subscription: PushSubscription): Promise<boolean> =>
  subscription.unsubscribe().catch(() => false);

let retiring: Promise<void> | undefined;

/** Gives up the push address and records the progress. Never rejects. Concurrent calls share one run. */
export const retireWebPushEndpoint = (given?: Registration): Promise<void> =>
  (retiring ??= retire(given).finally(() => (retiring = undefined)));

async function retire(given: Registration | undefined): Promise<void> {
  await markWebPushDisabled();
  try {
    writeRetirement({ unsubscribeSucceeded: false });
    // Not `ready`: without a service worker it never resolves, which would block the logout.
    const registration = given ?? (await navigator.serviceWorker.getRegistration());
    const subscription = await registration?.pushManager.getSubscription();
    if (!subscription) return writeRetirement({ unsubscribeSucceeded: true });
    const endpointFingerprint = fingerprintOf(subscription.endpoint);
    writeRetirement({ unsubscribeSucceeded: false, endpointFingerprint });
    writeRetirement({ unsubscribeSucceeded: await subscription.unsubscribe(), endpointFingerprint });
  } catch {
    // The last record shows how far it got.
  } finally {
    await markWebPushDisabled();
  }
}

/**
 * Lets the worker notify. Resolves to false for an address that a previous account couldn't give up, and if a newer
 * request has replaced this one.
 */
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

/**
 * Whether a previous account should have given up this address. If nobody knows which address that was, it may be any.
 */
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
