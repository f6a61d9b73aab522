// Logins to relays (NIP-42): the account's own, and those of the encrypted streams it can read.
import { steadyMs, sleep } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RequestTurn } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { syncLog } from '../debug/sync-log.ts';
import { forgetAccountLogin, noteAccountChallenge, noteAccountLoginSent } from './account-logins.ts';
import { relayTimeSettled } from './relay-clock.ts';
import type { RelayConnection } from './relay-connection.ts';
import { GIFT_WRAP_KINDS } from './relay-frames.ts';
import {
  dropStreamAuthState,
  isShownStream,
  noteStreamAuthSent,
  noteStreamChallenge,
  onStreamAuthStale,
  onStreamKeysAdded,
  pickStreamKeysToSign,
  signStreamAuthBatches,
  signStreamAuthNow,
  streamAuthKeysFor,
  streamKeysAwaitingAuth,
  takeStaleStreamKeys,
} from './stream-auth.ts';
import { UserAuth, type AuthAccount } from './user-auth.ts';

/**
 * After this time the relay gets an answer with a stream key, even if the user still has to approve the account's
 * login.
 */
const USER_PATIENCE_MS = 1_200;
/** Relays that require logins ask for one as soon as the socket opens. */
const CHALLENGE_WAIT_MS = 250;
const LOGIN_WAIT_MS = 3_000;
/**
 * How much longer the live subscription waits for the logins of streams: what it misses is only found much later, when
 * histories are read.
 */
const LIVE_LOGIN_WAIT_MS = 12_000;
const POLL_MS = 20;
/** How long all other streams wait for those on the screen. */
const FIRST_LOGINS_MS = 1_000;
/** By then, the requests that were waiting for a login have been sent. */
const REQUESTS_MS = 100;

export class RelayLogins {
  readonly #account: () => AuthAccount | undefined;
  readonly #user: UserAuth;
  readonly #connections: () => Iterable<RelayConnection>;

  constructor(account: () => AuthAccount | undefined, connections: () => Iterable<RelayConnection>) {
    this.#account = account;
    this.#user = new UserAuth(account);
    this.#connections = connections;
  }

  /** Logs in with keys that are added later, and again with keys whose logins weren't answered. */
  watch(): Release {
    const releases = [
      onStreamKeysAdded((pubkeys) => {
        for (const connection of this.#connections()) {
          if (connection.challenge === undefined) continue;
          const keys = pickStreamKeysToSign(connection.url, pubkeys);
          if (keys.length === 0) continue;
          syncLog('auth', `authenticating ${keys.length} late stream key(s) on ${connection.url}`);
          connection.expectLogins(sendStreamLogins(connection, keys));
        }
      }),
      onStreamAuthStale((relay) => {
        for (const connection of this.#connections()) {
          if (connection.url !== relay || connection.challenge === undefined) continue;
          const keys = takeStaleStreamKeys(relay);
          if (keys.length === 0) continue;
          syncLog('auth', `stream auth went stale for ${relay} — re-sending ${keys.length} AUTH frame(s)`);
          connection.expectLogins(sendStreamLogins(connection, keys));
        }
      }),
    ];
    return () => {
      for (const release of releases) release();
    };
  }

  /** Challenges are per socket. */
  forgetSocket(url: string): void {
    this.#user.forgetSocket(url);
    forgetAccountLogin(url);
    dropStreamAuthState(url);
  }

  forgetAccount(): void {
    this.#user.reset();
  }

  /** Answers a relay's earlier challenge for an account that has signed in since. */
  answerOpenChallenge(connection: RelayConnection): void {
    const { challenge } = connection;
    if (challenge !== undefined) connection.expectLogins(this.answer(connection, challenge));
  }

  /** Settles when all logins have been sent. */
  async answer(connection: RelayConnection, challenge: string): Promise<void> {
    const { url } = connection;
    noteStreamChallenge(url, challenge);
    if (this.#account()) noteAccountChallenge(url);
    // Relays refuse logins whose timestamp is some minutes off.
    await relayTimeSettled();
    if (connection.challenge !== challenge) return;
    const registered = streamAuthKeysFor(url);
    const picked = pickStreamKeysToSign(url);
    const keyCount = `${picked.length}/${registered.length}`;
    syncLog('auth', `NIP-42 challenge from ${url} — signing user + ${keyCount} stream key(s)`);

    const send = (event: NostrEvent) => {
      if (connection.challenge === challenge) connection.logIn(event);
    };
    const streamLogins = sendStreamLogins(connection, picked);
    const userLogin = this.#user
      .sign(url, challenge, () => connection.challenge)
      .then((event) => {
        send(event);
        noteAccountLoginSent(url, event.id);
      });
    const isLate = await Promise.race([
      userLogin.then(
        () => false,
        () => true,
      ),
      sleep(USER_PATIENCE_MS).then(() => true),
    ]);
    if (isLate && registered.length > 0) {
      syncLog('auth', `user sign is slow for ${url} — answering the challenge with a stream key, user AUTH to follow`);
      for (const event of signStreamAuthNow(challenge, url, registered.slice(0, 1))) send(event);
    }
    await Promise.allSettled([streamLogins, userLogin]);
  }

  /**
   * Before a login, relays that require one for wraps answer as if there were none. So a request for a stream's wraps,
   * or for wraps sent to the account, briefly waits for the matching login. So does a request for groups, because
   * relays leave out those that are hidden from strangers.
   */
  holdRequest(
    connection: RelayConnection,
    filters: readonly NostrFilter[],
    turn?: RequestTurn,
  ): Promise<void> | undefined {
    const wrapFilters = filters.filter(({ kinds }) => kinds?.some((kind) => GIFT_WRAP_KINDS.has(kind)));
    const isForGroups = filters.some(asksForGroups);
    if (wrapFilters.length === 0 && !isForGroups) return undefined;
    const streams = new Set(wrapFilters.flatMap((filter) => filter.authors ?? []));
    const account = this.#account()?.pubkey;
    const isForAccount =
      account !== undefined && (isForGroups || wrapFilters.some((filter) => filter['#p']?.includes(account)));
    const isAwaited = (withAccount: boolean) => {
      if (connection.challenge === undefined && connection.openForMs >= CHALLENGE_WAIT_MS) return false;
      if (withAccount && (connection.challenge === undefined || connection.isLoggingIn)) return true;
      return streamKeysAwaitingAuth(connection.url, streams).length > 0;
    };
    if (!isAwaited(isForAccount)) return undefined;
    const isHeld = waitWhile(() => isAwaited(isForAccount), LOGIN_WAIT_MS);
    return turn === 'first' ? isHeld.then(() => waitWhile(() => isAwaited(false), LIVE_LOGIN_WAIT_MS)) : isHeld;
  }
}

/** Whether a filter matches events of a group, or a group's metadata and moderation events (NIP-29). */
const asksForGroups = ({ kinds = [], ...filter }: NostrFilter): boolean =>
  filter['#h'] !== undefined ||
  kinds.some((kind) => (kind >= 9_000 && kind <= 9_022) || (kind >= 39_000 && kind <= 39_005));

async function waitWhile(condition: () => boolean, timeoutMs: number): Promise<void> {
  const endMs = steadyMs() + timeoutMs;
  while (condition() && steadyMs() < endMs) await sleep(POLL_MS);
}

/**
 * With many communities there are hundreds of streams. Those on the screen log in first, and their requests are sent
 * before the others log in.
 */
async function sendStreamLogins(connection: RelayConnection, pubkeys: readonly string[]): Promise<void> {
  // A screen may register its streams a little later in the same moment.
  await Promise.resolve();
  const others = pubkeys.filter((pubkey) => !isShownStream(pubkey));
  await sendLogins(connection, pubkeys.filter(isShownStream));
  if (others.length === 0) return;
  const isFirstWaiting = () => streamKeysAwaitingAuth(connection.url).some(isShownStream);
  if (isFirstWaiting()) {
    await waitWhile(isFirstWaiting, FIRST_LOGINS_MS);
    await sleep(REQUESTS_MS);
  }
  await sendLogins(connection, others);
}

async function sendLogins(connection: RelayConnection, pubkeys: readonly string[]): Promise<void> {
  const { url, challenge } = connection;
  if (challenge === undefined || pubkeys.length === 0) return;
  for await (const events of signStreamAuthBatches(challenge, url, pubkeys)) {
    if (connection.challenge !== challenge) return;
    for (const event of events) {
      connection.logIn(event);
      noteStreamAuthSent(url, event.id, event.pubkey);
    }
  }
}
