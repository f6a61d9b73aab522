// Besides the account, the keys of encrypted streams log in to relays (NIP-42): a relay sends a stream's events only to
// a socket on which the stream's key has logged in. This file keeps the keys and the relays' answers, and signs the
// logins; the pool sends them.
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { BoundedMap } from '../bounded-map.ts';
import { steadyMs, nowSeconds } from '../clock.ts';
import { normalizeRelayList, normalizeRelayUrl } from '../config/relay-url.ts';
import type { EventTemplate, NostrEvent } from '../contracts/events.ts';
import type { Release } from '../contracts/release.ts';
import { registerExitReset } from '../exit-resets.ts';
import { Listeners } from '../listeners.ts';
import { workerSignBatch } from './crypto-workers.ts';
import { eventIdOf } from './signature-engine.ts';

const AUTH_KIND = 22_242;
const SIGN_BATCH = 64;
const BLOCK_MS = 3_600_000;
const REFUSALS_TO_BLOCK = 3;
const FIRST_WAVE_MS = 12_000;
const LONGEST_WAVE_MS = 300_000;

export interface StreamAuthKey {
  readonly pk: string;
  /** Absent when only others may log in with this key. */
  readonly sk?: Uint8Array;
}

interface RegisteredKey {
  secret?: Uint8Array;
  /** Absent if the key is valid for every relay. */
  relays?: Set<string>;
  /** The number of current readers of a lent key; absent for registered keys. */
  readers?: number;
}

/** The state of a relay's stream logins on its current socket. */
interface StreamAuthState {
  challenge?: string;
  challenged: boolean;
  /** The socket has closed, so the relay won't answer any more logins on it. */
  isClosed?: boolean;
  /** When the last challenge came, or when unanswered logins were last sent again. */
  challengedAtMs: number;
  answeredAtMs: number;
  waves: number;
  readonly acked: Set<string>;
  /** By the event id of an unanswered login, its public key. */
  readonly pending: Map<string, string>;
  /** The same for logins that count as accepted although the relay hasn't answered them. */
  readonly passed: Map<string, string>;
  readonly inFlight: Set<string>;
  readonly rejected: Set<string>;
  /** The kinds of wraps that the relay sends to everybody on this socket. */
  readonly openKinds: Set<number>;
}

/** In order of registration: if only one key answers a challenge, it is the first. */
const keys = new Map<string, RegisteredKey>();
const states = new Map<string, StreamAuthState>();
const blockedUntilMs = new Map<string, number>();
/** Streams that are visible on a screen. */
const shownStreams = new Set<ReadonlySet<string>>();
const addedKeys = new Listeners<[pubkeys: readonly string[], areLent: boolean]>();
const staleLogins = new Listeners<[relay: string]>();
const acceptedLogins = new Listeners<[relay: string, pubkey: string]>();

/** Without a valid relay, the keys apply to all relays. Returns the keys that changed. */
export function registerStreamAuthKeys(added: readonly StreamAuthKey[], relays: readonly string[] = []): string[] {
  const changed = addKeys(added, normalizeRelayList(relays));
  for (const { pk } of added) delete keys.get(pk)?.readers;
  if (changed.length > 0) addedKeys.notify(changed, false);
  return changed;
}

/**
 * For streams that are read only now and then: their keys log in until the release, but not on later sockets.
 * Registered keys aren't affected.
 */
export function lendStreamAuthKeys(lent: readonly StreamAuthKey[], relays: readonly string[]): Release {
  const urls = normalizeRelayList(relays);
  if (urls.length === 0) return () => {};
  const passing = lent.filter(({ pk }) => keys.get(pk)?.readers !== undefined || !keys.has(pk));
  const changed = addKeys(lent, urls);
  for (const { pk } of passing) {
    const key = keys.get(pk);
    if (key) key.readers = (key.readers ?? 0) + 1;
  }
  if (changed.length > 0) addedKeys.notify(changed, true);
  return () => {
    for (const { pk } of passing.splice(0)) {
      const key = keys.get(pk);
      if (key?.readers !== undefined && --key.readers === 0) keys.delete(pk);
    }
  };
}

function addKeys(added: readonly StreamAuthKey[], relays: readonly string[]): string[] {
  registerExitReset('stream-auth', clearStreamAuthState);
  return added.filter((key) => registerKey(key, relays)).map(({ pk }) => pk);
}

/** Returns whether anything changed. */
function registerKey({ pk, sk }: StreamAuthKey, relays: readonly string[]): boolean {
  const known = keys.get(pk);
  if (!known) {
    keys.set(pk, { secret: sk, relays: relays.length > 0 ? new Set(relays) : undefined });
    return true;
  }
  const gainsSecret = !known.secret && sk !== undefined;
  if (gainsSecret) known.secret = sk;
  if (!known.relays) return gainsSecret;
  if (relays.length === 0) {
    known.relays = undefined;
    return true;
  }
  const countBefore = known.relays.size;
  for (const relay of relays) known.relays.add(relay);
  return gainsSecret || known.relays.size > countBefore;
}

/** Until the release these keys log in before all others. */
export function showStreams(pubkeys: readonly string[]): Release {
  const shown = new Set(pubkeys);
  shownStreams.add(shown);
  return () => void shownStreams.delete(shown);
}

export const isShownStream = (pubkey: string): boolean => [...shownStreams].some((pubkeys) => pubkeys.has(pubkey));

export const streamAuthKeysFor = (relay: string): string[] => {
  const url = relayKey(relay);
  return [...keys.keys()].filter((pubkey) => appliesTo(pubkey, url));
};

const appliesTo = (pubkey: string, url: string): boolean => {
  const key = keys.get(pubkey);
  return key !== undefined && (key.relays?.has(url) ?? true);
};

/** Those of the candidates whose login the relay has neither accepted nor refused. By default, all keys are meant. */
export function streamKeysAwaitingAuth(relay: string, candidates: Iterable<string> = keys.keys()): string[] {
  if (isStreamAuthBlocked(relay)) return [];
  const url = relayKey(relay);
  const { acked, rejected } = streamAuthStateFor(relay);
  const isAwaited = (pubkey: string) => canSign(pubkey) && !acked.has(pubkey) && !rejected.has(pubkey);
  return [...candidates].filter((pubkey) => isAwaited(pubkey) && appliesTo(pubkey, url));
}

/** Returns the keys that must log in once more, and marks them as being signed. */
export function takeStaleStreamKeys(relay: string): string[] {
  const { inFlight } = streamAuthStateFor(relay);
  const stale = streamKeysAwaitingAuth(relay).filter((pubkey) => !inFlight.has(pubkey));
  for (const pubkey of stale) inFlight.add(pubkey);
  return stale;
}

/**
 * Returns the keys that should log in now, and marks them as being signed. A blocked relay gets one key, as a probe.
 */
export function pickStreamKeysToSign(relay: string, candidates: Iterable<string> = keys.keys()): string[] {
  const { acked, rejected, inFlight, pending } = streamAuthStateFor(relay);
  const isUntried = pending.size === 0 && inFlight.size === 0 && rejected.size === 0;
  const budget = isStreamAuthBlocked(relay) ? Number(isUntried) : Infinity;
  const url = relayKey(relay);
  const sent = new Set(pending.values());
  const isBusy = (pubkey: string) => [acked, rejected, inFlight, sent].some((known) => known.has(pubkey));
  const picked = [...candidates]
    .filter((pubkey) => canSign(pubkey) && !isBusy(pubkey) && appliesTo(pubkey, url))
    .slice(0, budget);
  for (const pubkey of picked) inFlight.add(pubkey);
  return picked;
}

/** Notifies of keys that are new or apply to more relays than before. */
export const onStreamKeysAdded = (listener: (pubkeys: readonly string[], areLent: boolean) => void): Release =>
  addedKeys.subscribe(listener);

/** Notifies when a relay, given by its normalised address, has left logins unanswered for too long. */
export const onStreamAuthStale = (listener: (relay: string) => void): Release => staleLogins.subscribe(listener);

/** Notifies when a relay, given by its normalised address, has accepted a stream's login. */
export const onStreamAccepted = (listener: (relay: string, pubkey: string) => void): Release =>
  acceptedLogins.subscribe(listener);

export const streamAuthTemplate = (challenge: string, relay: string, createdAt: number): EventTemplate => ({
  kind: AUTH_KIND,
  content: '',
  tags: [
    ['relay', relay],
    ['challenge', challenge],
  ],
  created_at: createdAt,
});

/** An anonymous login, signed with a throwaway key. */
export const signNobodysLogin = (challenge: string, relay: string): NostrEvent =>
  finalizeEvent(streamAuthTemplate(challenge, relay, nowSeconds()), generateSecretKey());

/** Signs on the main thread; for a few keys. */
export const signStreamAuthNow = (
  challenge: string,
  relay: string,
  pubkeys: readonly string[] = streamAuthKeysFor(relay),
): NostrEvent[] => {
  const template = streamAuthTemplate(challenge, relay, nowSeconds());
  return secretsOf(pubkeys).map(([, secret]) => {
    const { id, pubkey, created_at, kind, tags, content, sig } = finalizeEvent(template, secret);
    return { id, pubkey, created_at, kind, tags, content, sig };
  });
};

/** Signs any number of logins in the workers, and yields each batch as soon as it is ready. */
export async function* signStreamAuthBatches(
  challenge: string,
  relay: string,
  pubkeys: readonly string[] = streamAuthKeysFor(relay),
): AsyncGenerator<NostrEvent[], void> {
  const template = streamAuthTemplate(challenge, relay, nowSeconds());
  for (let start = 0; start < pubkeys.length; start += SIGN_BATCH) {
    const batch = pubkeys.slice(start, start + SIGN_BATCH);
    // Keys that were released before their login was signed can log in when they are lent again.
    for (const pubkey of batch) if (!canSign(pubkey)) states.get(relayKey(relay))?.inFlight.delete(pubkey);
    const secrets = secretsOf(batch);
    if (secrets.length === 0) continue;
    const rumors = secrets.map(([pubkey]) => ({ ...template, pubkey }));
    const ids = rumors.map(eventIdOf);
    const sigs = await workerSignBatch(secrets.map(([, sk], index) => ({ hash: ids[index]!, sk })));
    yield rumors.flatMap((rumor, index) => {
      const sig = sigs[index];
      return sig ? [{ ...rumor, id: ids[index]!, sig }] : [];
    });
  }
}

function streamAuthStateFor(relay: string): StreamAuthState {
  const key = relayKey(relay);
  let state = states.get(key);
  if (!state) {
    state = {
      challenged: false,
      challengedAtMs: 0,
      answeredAtMs: 0,
      waves: 0,
      acked: new Set(),
      pending: new Map(),
      passed: new Map(),
      inFlight: new Set(),
      rejected: new Set(),
      openKinds: new Set(),
    };
    states.set(key, state);
  }
  return state;
}

export function noteStreamChallenge(relay: string, challenge: string): void {
  const state = streamAuthStateFor(relay);
  if (state.challenge !== challenge) {
    if (state.challenge !== undefined)
      for (const memory of [state.pending, state.passed, state.inFlight, state.rejected]) memory.clear();
    state.challenge = challenge;
    state.waves = 0;
  }
  state.challenged = true;
  state.challengedAtMs = steadyMs();
}

export function noteStreamSocketClosed(relay: string): void {
  const state = states.get(relayKey(relay));
  if (state) state.isClosed = true;
}

/** If so, there are no logins to wait for: the next request opens a new socket, and waits for its logins itself. */
export const isStreamSocketClosed = (relay: string): boolean => states.get(relayKey(relay))?.isClosed === true;

/** Logins are per socket. Blocks stay. */
export const dropStreamAuthState = (relay: string): void => void states.delete(relayKey(relay));

export function noteStreamAuthSent(relay: string, eventId: string, pubkey: string): void {
  const { inFlight, pending } = streamAuthStateFor(relay);
  inFlight.delete(pubkey);
  pending.set(eventId, pubkey);
}

export function noteStreamAuthAnswer(relay: string, eventId: string, accepted: boolean, message = ''): void {
  const state = states.get(relayKey(relay));
  const pubkey = state?.pending.get(eventId) ?? state?.passed.get(eventId);
  if (!state || pubkey === undefined) return;
  state.pending.delete(eventId);
  if (state.passed.delete(eventId)) state.acked.delete(pubkey);
  state.answeredAtMs = steadyMs();
  state.waves = 0;
  if (accepted) {
    state.acked.add(pubkey);
    blockedUntilMs.delete(relayKey(relay));
    acceptedLogins.notify(relayKey(relay), pubkey);
  } else if (!message.startsWith('rate-limited:')) {
    state.rejected.add(pubkey);
    const isHopeless = isStreamAuthBlocked(relay) || state.rejected.size >= REFUSALS_TO_BLOCK;
    if (state.acked.size === 0 && isHopeless) blockedUntilMs.set(relayKey(relay), steadyMs() + BLOCK_MS);
  }
}

/** Call it for a login that counts as accepted because the relay never answers any. */
export function noteStreamAuthPassed(relay: string, eventId: string): void {
  const pubkey = states.get(relayKey(relay))?.pending.get(eventId);
  if (pubkey === undefined) return;
  noteStreamAuthAnswer(relay, eventId, true);
  streamAuthStateFor(relay).passed.set(eventId, pubkey);
}

/** Whether the relay doesn't accept stream keys for now: it has refused several and accepted none. */
export function isStreamAuthBlocked(relay: string): boolean {
  const key = relayKey(relay);
  const untilMs = blockedUntilMs.get(key);
  if (untilMs === undefined) return false;
  if (steadyMs() < untilMs) return true;
  blockedUntilMs.delete(key);
  return false;
}

/**
 * Whether a reader of these streams needn't wait for their logins. Meant for polling: when logins stay unanswered for
 * too long, it has them sent again, with growing pauses, and returns true.
 */
export function streamAuthSettled(relay: string, pubkeys: readonly string[]): boolean {
  const state = states.get(relayKey(relay));
  if (!state?.challenged || isStreamAuthBlocked(relay)) return true;
  const { acked, rejected } = state;
  // Many relays accept one login per socket and refuse the others.
  const isAnswered = (pubkey: string) => acked.has(pubkey) || rejected.has(pubkey);
  if (pubkeys.every((pubkey) => isAnswered(pubkey) || (keys.has(pubkey) && !canSign(pubkey)))) return true;
  const waitMs = Math.min(LONGEST_WAVE_MS, FIRST_WAVE_MS * 2 ** state.waves);
  if (steadyMs() - Math.max(state.challengedAtMs, state.answeredAtMs) < waitMs) return false;
  state.waves++;
  state.challengedAtMs = steadyMs();
  staleLogins.notify(relayKey(relay));
  return true;
}

/** Those of the streams that could log in to the relay, but whose login it hasn't accepted on this socket. */
export function streamsWithoutLogin(relay: string, pubkeys: Iterable<string>): string[] {
  const url = relayKey(relay);
  const acked = states.get(url)?.acked;
  return [...pubkeys].filter((pubkey) => canSign(pubkey) && appliesTo(pubkey, url) && !acked?.has(pubkey));
}

export const isStreamAccepted = (relay: string, pubkey: string): boolean =>
  states.get(relayKey(relay))?.acked.has(pubkey) === true;

/** Whether the relay may consider the stream logged in: it has accepted the login, or hasn't answered it yet. */
export function mayBeLoggedIn(relay: string, pubkey: string): boolean {
  const state = states.get(relayKey(relay));
  if (!state) return false;
  return state.acked.has(pubkey) || state.inFlight.has(pubkey) || [...state.pending.values()].includes(pubkey);
}

export const hasAskedForLogin = (relay: string): boolean => states.get(relayKey(relay))?.challenged === true;

export const noteOpenKind = (relay: string, kind: number): void => void streamAuthStateFor(relay).openKinds.add(kind);
export const isOpenKind = (relay: string, kind: number): boolean =>
  states.get(relayKey(relay))?.openKinds.has(kind) === true;

export function clearStreamAuthState(): void {
  keys.clear();
  states.clear();
  blockedUntilMs.clear();
}

/** A large community logs in thousands of times, and each login and each answer needs the key. */
const relayKeys = new BoundedMap<string, string>(100);
const relayKey = (relay: string): string => relayKeys.recall(relay, () => normalizeRelayUrl(relay) ?? relay);
const canSign = (pubkey: string): boolean => keys.get(pubkey)?.secret !== undefined;

const secretsOf = (pubkeys: readonly string[]): [pubkey: string, secret: Uint8Array][] =>
  pubkeys.flatMap((pubkey) => {
    const secret = keys.get(pubkey)?.secret;
    return secret ? [[pubkey, secret] as [string, Uint8Array]] : [];
  });
