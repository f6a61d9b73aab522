// Signals that matter only for a moment, such as typing and calls. All listeners share one request per relay.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { BoundedSet } from '#src/core/bounded-set.ts';
import { nowSeconds, sleep, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { EPHEMERAL_WRAP_KIND } from '../protocol/kinds.ts';
import { openGiftWrap } from '../protocol/open-gift-wrap.ts';
import type { Dm17RumorRow } from '../types.ts';

/** The request stays open this long without listeners, so that the next screen can reuse it. */
const LINGER_MS = 30_000;
const SIGNAL_WINDOW_SECS = 300;
/** Anybody can send hundreds of signals a second, and one relay may be slower than another. */
const MAX_KNOWN = 4_096;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;

/** `isStored`: some relays store signals although they shouldn't, and send them to later requests. */
type OnWrap = (wrap: NostrEvent, isStored: boolean) => void;

interface Subscription {
  readonly handlers: Listeners<Parameters<OnWrap>>;
  readonly end: AbortController;
  handlerCount: number;
  linger?: ReturnType<typeof setTimeout>;
}

/** By relay and account. */
const subscriptions = new Map<string, Subscription>();
/** Several relays send the same wrap. */
const seen = new BoundedSet<string>(MAX_KNOWN);
const opened = new BoundedMap<string, Promise<Dm17RumorRow | undefined>>(MAX_KNOWN);

export function subscribeEphemeralInbox(
  pool: Pick<RelayPool, 'relay'>,
  relay: RelayUrl,
  pubkey: Pubkey,
  handler: OnWrap,
): Release {
  registerExitReset('ephemeral inbox', closeEphemeralInbox);
  const key = `${pubkey}|${relay}`;
  let subscription = subscriptions.get(key);
  if (!subscription) {
    subscription = { handlers: new Listeners(), end: new AbortController(), handlerCount: 0 };
    subscriptions.set(key, subscription);
    void listen(pool, relay, pubkey, subscription);
  }
  const joined = subscription;
  clearTimeout(joined.linger);
  joined.handlerCount++;
  let release: Release | undefined = joined.handlers.subscribe(handler);
  return () => {
    if (!release) return;
    release();
    release = undefined;
    if (--joined.handlerCount > 0) return;
    joined.linger = setTimeout(() => {
      joined.end.abort();
      if (subscriptions.get(key) === joined) subscriptions.delete(key);
    }, LINGER_MS);
  };
}

/** The signal in a wrap; undefined if it isn't for this account. Each wrap is decrypted once for all callers. */
export const openEphemeralWrap = (
  wrap: NostrEvent,
  signer: Signer,
  pubkey: Pubkey,
): Promise<Dm17RumorRow | undefined> =>
  opened.recall(`${pubkey}|${wrap.id}`, async () => {
    await giveWay();
    const result = await openGiftWrap(wrap, signer, pubkey, { wrapKind: EPHEMERAL_WRAP_KIND, cache: false });
    return 'row' in result ? result.row : undefined;
  });

function closeEphemeralInbox(): void {
  for (const { end, linger } of subscriptions.values()) {
    clearTimeout(linger);
    end.abort();
  }
  subscriptions.clear();
  seen.clear();
  opened.clear();
}

/** Relays may close the request. It is then opened again, so that no call is missed. */
async function listen(
  pool: Pick<RelayPool, 'relay'>,
  relay: RelayUrl,
  pubkey: Pubkey,
  { end: { signal }, handlers }: Subscription,
): Promise<void> {
  let pauseMs = FIRST_PAUSE_MS;
  while (!signal.aborted) {
    const startMs = steadyMs();
    let isStored = true;
    const filter = { kinds: [EPHEMERAL_WRAP_KIND], '#p': [pubkey], since: nowSeconds() - SIGNAL_WINDOW_SECS };
    try {
      for await (const message of pool.relay(relay).req([filter], { signal, cache: false, isLasting: true })) {
        if (message[0] !== 'EVENT') isStored = false;
        else if (seen.addNew(`${pubkey}|${message[2].id}`)) handlers.notify(message[2], isStored);
      }
    } catch (error) {
      syncLog('dm', `signals from ${relay} ended`, { error });
    }
    if (steadyMs() - startMs > LONGEST_PAUSE_MS) pauseMs = FIRST_PAUSE_MS;
    await sleep(pauseMs, signal);
    pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS);
  }
}
