// Sends the signals of direct calls to the other person and to the account's other devices.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import {
  canAskDecryptConsent,
  type DecryptConsent,
  requestDecryptConsent,
} from '#src/accounts/login/decrypt-consent.ts';
import { giftWrapFor } from '#src/accounts/signers/gift-wrap.ts';
import { DM_CALL_KIND, RING_MS } from '#src/dm/calls/call-notification.ts';
import { openEphemeralWrap, subscribeEphemeralInbox } from '#src/dm/inbox/ephemeral-inbox.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { mayDecryptQuietly } from '#src/dm/inbox/take-dms.ts';
import { ephemeralWrap, sealRumor } from '#src/dm/protocol/gift-wrap.ts';
import { buildDmRumor } from '#src/dm/protocol/rumor.ts';
import { withExpiration } from '#src/dm/protocol/rumor-tags.ts';
import type { Dm17Context } from '#src/dm/types.ts';
import { parseDmCallSignal, signalTags, type DmCallSignal, type DmCallWords } from './call-signals.ts';

export interface CallPost {
  readonly account: Dm17Context;
  /** The relays on which the account's devices receive signals. */
  readonly ownRelays: readonly RelayUrl[];
  readonly inboxOf: (peer: Pubkey) => Promise<readonly RelayUrl[]>;
}

/** Who receives a signal, and for how long it is repeated. */
export interface SignalReach {
  readonly onlyOwnDevices?: boolean;
  /**
   * For calls: the signal is repeated to the other person while this returns true, so that devices that start meanwhile
   * ring, too. Devices without an open page are notified.
   */
  readonly isStillTrue?: () => boolean;
}

const PUBLISH_TIMEOUT_MS = 8_000;
/** Relays don't store signals for devices that are starting or briefly disconnected. */
const RING_AGAIN_MS = 5_000;
const REPEAT_AFTER_MS = [1_500, 4_000];
const MAX_HEARD = 512;

/**
 * Resolves to whether a relay has accepted the signal, and never rejects. The account's other devices receive a copy if
 * it concerns them.
 */
export async function sendCallSignal(
  { account, inboxOf, ownRelays }: CallPost,
  words: DmCallWords,
  peer: Pubkey,
  { isStillTrue, onlyOwnDevices = false }: SignalReach = {},
): Promise<boolean> {
  const { nostr, relays, self, signer } = account;
  const rumor = buildDmRumor({ kind: DM_CALL_KIND, content: words.phase, tags: signalTags(words, peer), pubkey: self });
  const sendToPeer = async () => {
    const [inbox, seal] = await Promise.all([inboxOf(peer).catch(() => []), sealRumor(rumor, peer, signer)]);
    const say = async () => publish(nostr, [...new Set([...inbox, ...relays])], await ephemeralWrap(seal, peer));
    if (isStillTrue) void ringOn(say, isStillTrue);
    const isSaid = say();
    const wakeDevices = async () => publish(nostr, inbox, await storedWrap(seal, peer, rumor.created_at));
    // The call may have ended while the signer was asked. If this fails, only devices with an open page ring.
    if (isStillTrue?.()) wakeDevices().catch(() => {});
    return isSaid;
  };
  const sendToOwnDevices = async () => {
    const seal = await sealRumor(rumor, self, signer);
    const say = async () => publish(nostr, ownRelays, await ephemeralWrap(seal, self));
    void say();
    // Repeated, because devices that miss it would keep ringing.
    if (words.phase === 'answer' || words.phase === 'decline') await repeat(say);
  };

  syncLog('calls', `says: ${words.phase} of ${words.callId.slice(0, 8)}${onlyOwnDevices ? ', to own devices' : ''}`);
  const isSent = onlyOwnDevices ? Promise.resolve(true) : sendToPeer().catch(() => false);
  // If this fails, the other devices ring a little longer.
  if (words.phase !== 'ringing' && words.phase !== 'busy') sendToOwnDevices().catch(() => {});
  return isSent;
}

/**
 * A call as relays store it until the ringing ends, because push services don't watch signals. It notifies on devices
 * where no page is open. It contains the signal's seal, so that the signer isn't asked again.
 */
const storedWrap = (seal: NostrEvent, peer: Pubkey, calledAt: number): Promise<NostrEvent> =>
  giftWrapFor(peer, seal, { tags: withExpiration([['k', String(DM_CALL_KIND)]], calledAt + RING_MS / 1000) });

async function ringOn(say: () => Promise<boolean>, isStillTrue: () => boolean): Promise<void> {
  await sleep(RING_AGAIN_MS);
  while (isStillTrue()) {
    void say();
    await sleep(RING_AGAIN_MS);
  }
}

async function repeat(say: () => Promise<boolean>): Promise<void> {
  for (const pauseMs of REPEAT_AFTER_MS) {
    await sleep(pauseMs);
    void say();
  }
}

/** Resolves as soon as one relay accepts it; the others still receive it. */
const publish = (pool: Pick<RelayPool, 'relay'>, relays: readonly RelayUrl[], wrap: NostrEvent): Promise<boolean> =>
  Promise.any(
    relays.map((url) => pool.relay(url).event(wrap, { signal: AbortSignal.timeout(PUBLISH_TIMEOUT_MS) })),
  ).then(
    () => true,
    () => false,
  );

let answer: Promise<DecryptConsent> | undefined;

/** Asks at most once per visit, because most signals are only typing notifications. */
async function mayOpenSignals(account: Dm17Context): Promise<boolean> {
  if (mayDecryptQuietly(account)) return true;
  if (!answer && canAskDecryptConsent()) {
    answer = requestDecryptConsent();
    registerExitReset('consent to open call signals', () => {
      answer = undefined;
    });
  }
  return (await answer) === 'allowed';
}

/** Calls back once per signal, even if several relays deliver it. */
export function watchCallSignals(
  { account, ownRelays }: Pick<CallPost, 'account' | 'ownRelays'>,
  onSignal: (signal: DmCallSignal) => void,
): Release {
  const { nostr, self, signer } = account;
  const heard = new BoundedSet<EventId>(MAX_HEARD);
  let isStopped = false;
  const open = async (wrap: NostrEvent) => {
    const heardMs = steadyMs();
    // The user may take a while to give consent.
    if (!(await mayOpenSignals(account)) || isStopped || steadyMs() - heardMs > RING_MS) return;
    const row = await openEphemeralWrap(wrap, signer, self);
    const signal = row && parseDmCallSignal(row);
    if (!signal || isStopped || !heard.addNew(row.rumorId)) return;
    syncLog('calls', `heard: ${signal.phase} of ${signal.callId.slice(0, 8)}`);
    onSignal(signal);
  };
  const releases = ownRelays.map((relay) =>
    subscribeEphemeralInbox(nostr, relay, self, (wrap) => void open(wrap).catch(() => {})),
  );
  return () => {
    isStopped = true;
    for (const release of releases) release();
  };
}
