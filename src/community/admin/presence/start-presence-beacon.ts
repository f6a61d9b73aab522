import { every, nowMs, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { randomId } from '#src/accounts/signers/random-id.ts';
import { signalSigner } from '#src/accounts/signers/signal-signer.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { isWithinClockWindow, watchGroupWraps } from '#src/community/sync/wire/watch-group-wraps.ts';
import { buildPresenceRumor, parsePresence, type PresenceState, presenceStreamKey } from './presence-message.ts';
import { PresenceSessions } from './presence-sessions.ts';
import { keepPresence } from './kept-presence.ts';
import { beginPresenceRun, livePresenceStates, type PresenceRun, publishPresenceStates } from './presence-states.ts';

const ANNOUNCE_MS = 30_000;
const SNAPSHOT_MS = 5_000;
const RELAY_TIMEOUT_MS = 6_000;
/** Expiration for relays that store such messages anyway. */
const EXPIRES_SECS = 90;
/** Opening a page brings the signals of everybody who is online, which are reported together. */
const GATHER_MS = 500;

export interface PresenceAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  readonly community: Community;
  /** Messages by non-members are ignored, and the account only announces itself as a member. */
  readonly isMember: (pubkey: Pubkey) => boolean;
}

/** Repeatedly announces the account to the other members, and receives their announcements. */
export function startPresenceBeacon({ community, isMember, pool, user }: PresenceAccess): Release {
  const { idHex, relays } = community;
  const { pubkey } = user;
  const stream = presenceStreamKey(community);
  const session = newSessionId();
  const sessions = new PresenceSessions();
  const run: PresenceRun = { community: idHex, account: pubkey, subscribedMs: steadyMs() };
  const end = new AbortController();
  let lastSentMs = 0;
  let isAnnouncing = false;
  let gathering: ReturnType<typeof setTimeout> | undefined;

  const publish = () => {
    clearTimeout(gathering);
    gathering = undefined;
    if (!end.signal.aborted) publishPresenceStates(sessions.snapshot(steadyMs(), isMember));
  };
  const note = (member: Pubkey, state: PresenceState, sentMs: number, from = session) => {
    if (!sessions.note(member, { session: from, state }, sentMs, steadyMs())) return;
    if (member === pubkey) publish();
    else gathering ??= setTimeout(publish, GATHER_MS);
  };
  const nextMs = () => (lastSentMs = Math.max(nowMs(), lastSentMs + 1));

  const onSignal = (rumor: OpenedRumorRow) => {
    const message = end.signal.aborted ? undefined : parsePresence(rumor, idHex);
    if (!message || !isWithinClockWindow(rumor.ms, nowMs()) || !isMember(rumor.author)) return;
    note(rumor.author, message.state, rumor.ms, message.session);
  };

  const announce = async (state: PresenceState = document.hidden ? 'away' : 'online') => {
    if (isAnnouncing || end.signal.aborted || !navigator.onLine || !isMember(pubkey)) return;
    isAnnouncing = true;
    try {
      const ms = nextMs();
      const rumor = buildPresenceRumor(idHex, { session, state }, pubkey, ms);
      const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, signalSigner(user));
      const nowSecs = nowSeconds();
      const wrap = await wrapStreamSeal(seal, stream, nowSecs, { ephemeral: true, expiration: nowSecs + EXPIRES_SECS });
      const signal = AbortSignal.any([end.signal, AbortSignal.timeout(RELAY_TIMEOUT_MS)]);
      await Promise.any(relays.map(async (url) => pool.relay(url).event(wrap, { signal })));
      if (state !== 'offline') run.acceptedMs = steadyMs();
      note(pubkey, state, ms);
    } catch {
      // The next round tries again.
    } finally {
      isAnnouncing = false;
    }
  };
  const tick = () => {
    publish();
    void announce();
  };
  const onOffline = () => {
    run.acceptedMs = undefined;
    note(pubkey, 'offline', nextMs());
  };
  const onLeave = () => {
    const states = livePresenceStates(idHex, pubkey);
    if (states) keepPresence(idHex, pubkey, states);
    void announce('offline');
  };

  registerStreamAuthKeys([stream], relays);
  const releases = [
    beginPresenceRun(run),
    ...relays.map((url) => watchGroupWraps(pool, url, stream, onSignal)),
    every(ANNOUNCE_MS, tick),
    every(SNAPSHOT_MS, publish),
  ];
  const stopListening = { signal: end.signal };
  document.addEventListener('visibilitychange', tick, stopListening);
  addEventListener('online', tick, stopListening);
  addEventListener('offline', onOffline, stopListening);
  addEventListener('pagehide', onLeave, stopListening);
  tick();
  return () => {
    end.abort();
    for (const release of releases) release();
  };
}

const newSessionId = (): string => randomId().replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
