// Tells this tab and the others which scopes of the device's store have changed. A scope is a short text
// (core/names/wire-scopes.ts); code that displays one reads the store again when the scope is named here.
import type { Release } from '../contracts/release.ts';
import { WIRE_BUS_CHANNEL } from '../names/databases.ts';
import { isTabLocalScope } from '../names/wire-scopes.ts';
import { Listeners } from '../listeners.ts';
import { openTabChannel } from './tab-channel.ts';

/** Combines a burst of writes into one notification. */
const BATCH_MS = 50;

const listeners = new Listeners<[scopes: ReadonlySet<string>]>();
let pending = new Set<string>();
let outgoing = new Set<string>();
let timer: ReturnType<typeof setTimeout> | undefined;
let channel: BroadcastChannel | undefined;

/** Marks scopes as changed. Listeners in all tabs are notified shortly after, once per scope and batch. */
export function announceWireScopes(scopes: Iterable<string>): void {
  for (const scope of scopes) {
    pending.add(scope);
    if (!isTabLocalScope(scope)) outgoing.add(scope);
  }
  schedule();
}

/** Notifies immediately. For a page that is about to close. */
export function flushWireScopes(): void {
  clearTimeout(timer);
  flush();
}

export function subscribeWireScopes(listener: (scopes: ReadonlySet<string>) => void): Release {
  openChannel();
  return listeners.subscribe(listener);
}

function schedule(): void {
  if (pending.size > 0) timer ??= setTimeout(flush, BATCH_MS);
}

function flush(): void {
  timer = undefined;
  const [scopes, sent] = [pending, outgoing];
  pending = new Set();
  outgoing = new Set();
  if (sent.size > 0) post([...sent]);
  listeners.notify(scopes);
}

function post(scopes: string[]): void {
  try {
    openChannel()?.postMessage(scopes);
  } catch {
    // The other tabs read the store again when they are next shown.
  }
}

const openChannel = (): BroadcastChannel | undefined =>
  (channel ??= openTabChannel<unknown>(WIRE_BUS_CHANNEL, (scopes) => {
    if (!Array.isArray(scopes)) return;
    for (const scope of scopes) if (typeof scope === 'string') pending.add(scope);
    schedule();
  }));
