// Logins to relays (NIP-42): the account's own, and those of the encrypted streams it can read. Many relays hide events
// until a login, and then answer as if there were none. Only this file judges what such an answer is worth.
import { steadyMs, sleep } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RequestTurn } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { syncLog } from '../debug/sync-log.ts';
import { Listeners } from '../listeners.ts';
import {
  forgetAccountLogin,
  isAccountAccepted,
  isAccountLoginDone,
  noteAccountChallenge,
  noteAccountLoginAnswer,
  noteAccountLoginSent,
} from './account-logins.ts';
import { relayTimeSettled } from './relay-clock.ts';
import type { RelayConnection } from './relay-connection.ts';
import { GIFT_WRAP_KINDS, WRAP_KINDS } from './relay-frames.ts';
import { hasRelayHabit, noteRelayHabit } from './relay-habits.ts';
import {
  dropStreamAuthState,
  hasAskedForLogin,
  isOpenKind,
  isShownStream,
  isStreamAccepted,
  mayBeLoggedIn,
  noteOpenKind,
  noteStreamAuthAnswer,
  noteStreamAuthPassed,
  noteStreamAuthSent,
  noteStreamChallenge,
  onStreamAuthStale,
  onStreamKeysAdded,
  pickStreamKeysToSign,
  signStreamAuthBatches,
  signStreamAuthNow,
  streamAuthKeysFor,
  streamKeysAwaitingAuth,
  streamsWithoutLogin,
  takeStaleStreamKeys,
} from './stream-auth.ts';
import type { AnswerFacts, AnswerVerdict } from './types.ts';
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
/** Busy relays that ask for logins have done so by this time after the socket opened. */
const LATE_CHALLENGE_MS = 1_500;
/** Relays that have asked by then do so on every socket. */
const ASKED_MS = 5_000;
/** How long an empty answer waits for logins that the relay hasn't answered. */
const UNCLEAR_MS = 5_000;
/** Probably enough to find one for which nobody here has logged in. Wraps can be long. */
const TRIED_WRAPS = 5;

/** Of the events in encrypted streams. */
const STREAM_KIND = 1_059;

const refuted = new Listeners<[relay: string]>();
/** When this last happened to a relay, in steady time. */
const refutedMs = new Map<string, number>();

/**
 * Notifies when a relay, given by its normalised address, turns out to have hidden events: it has asked for logins, or
 * answered them, only after its answers had counted as complete. So they have to be requested again.
 */
export const onAnswersRefuted = (listener: (relay: string) => void): Release => refuted.subscribe(listener);

/** Whether that has happened since a request was sent. */
export const areAnswersRefuted = (relay: string, askedMs: number): boolean =>
  (refutedMs.get(relay) ?? -Infinity) >= askedMs;

/** Whether the relay may be hiding the stream: it has asked for a login, and hasn't accepted the stream's. */
export const mayHideStream = (relay: string, pubkey: string): boolean =>
  hasAskedForLogin(relay) && !showsToAll(relay, STREAM_KIND) && streamsWithoutLogin(relay, [pubkey]).length > 0;

export class RelayLogins {
  readonly #account: () => AuthAccount | undefined;
  readonly #user: UserAuth;
  readonly #connections: () => Iterable<RelayConnection>;
  /** Relays whose answers counted as complete because they hadn't asked for logins. */
  readonly #unasked = new Set<string>();
  /** Relays whose answers counted as complete because they never answer logins. */
  readonly #silent = new Set<string>();
  /** By relay, the test that follows the first refused login on the current socket. */
  readonly #tests = new Map<string, { isRunning: boolean }>();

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
    this.#tests.delete(url);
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
    // Some relays repeat their challenge with each request that they refuse, even after the login.
    if (this.#user.hasAnswered(url, challenge) && isAccountLoginDone(url)) return;
    noteStreamChallenge(url, challenge);
    if (this.#account()) noteAccountChallenge(url);
    // Others only ask when they need a login, for example to accept an event.
    if (connection.openForMs < ASKED_MS) noteRelayHabit(url, 'asks');
    this.#refute(this.#unasked, url);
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
      for (const event of signStreamAuthNow(challenge, url, registered.slice(0, 1))) {
        send(event);
        noteStreamAuthSent(url, event.id, event.pubkey);
      }
    }
    await Promise.allSettled([streamLogins, userLogin]);
  }

  /**
   * `isSilent`: the login only counts as accepted. Relays that have answered one before are just slow, so the login
   * stays unanswered: an empty answer would otherwise prove that there is nothing.
   */
  noteAnswer(
    connection: RelayConnection,
    eventId: string,
    accepted: boolean,
    message: string,
    isSilent: boolean,
  ): void {
    const { url } = connection;
    const answers = hasRelayHabit(url, 'answers');
    if (isSilent) {
      if (answers) return;
      this.#silent.add(url);
      noteAccountLoginAnswer(url, eventId, true);
      noteStreamAuthPassed(url, eventId);
      return;
    }
    noteAccountLoginAnswer(url, eventId, accepted);
    noteStreamAuthAnswer(url, eventId, accepted, message);
    noteRelayHabit(url, 'answers');
    if (!answers) this.#refute(this.#silent, url);
    // With a login, it no longer matters whether the relay was open before.
    if (accepted) for (const kind of WRAP_KINDS) noteRelayHabit(url, `shows ${kind}`, false);
    if (!accepted && !this.#tests.has(url)) void this.#testWithoutLogin(connection);
  }

  /** The streams and the account that a request is for and that aren't logged in, if the relay may hide their events. */
  lackedLogins({ url }: RelayConnection, filters: readonly NostrFilter[]): string[] {
    const hidden = filters.filter((filter) => mayHide(url, filter));
    const account = this.#account()?.pubkey;
    const isForGroups = account !== undefined && filters.some(asksForGroups);
    if (hidden.length === 0 && !isForGroups) return [];
    const owners = new Set(hidden.flatMap(ownersOf));
    const accepted = isAccountAccepted(url);
    // Relays needn't know the account for groups. But those that do show it more of them.
    const isLacked = account !== undefined && (owners.has(account) ? !accepted : isForGroups && accepted === undefined);
    return [...streamsWithoutLogin(url, owners), ...(isLacked ? [account] : [])];
  }

  judgeAnswer(connection: RelayConnection, answer: AnswerFacts): AnswerVerdict {
    const { ageMs, filters, hasNewLogin, isEmpty, isLasting, lacked } = answer;
    const { challenge, openForMs, url } = connection;
    const lacks = this.lackedLogins(connection, filters);
    const canWait = isEmpty && !isLasting && !filters.every(asksForGroups);
    const isAll = filters.every(
      (filter) => mayHide(url, filter) && ownersOf(filter).every((owner) => !this.#isLoggedIn(url, owner)),
    );
    if (challenge === undefined) {
      const waitMs = hasRelayHabit(url, 'asks') ? LATE_CHALLENGE_MS - openForMs : 0;
      if (waitMs > 0) return canWait ? { status: 'unclear', waitMs } : { status: 'hidden', pubkeys: lacked, isAll };
      this.#unasked.add(url);
      return { status: 'whole' };
    }
    const mayFollow = () => this.#tests.get(url)?.isRunning || lacks.some((owner) => this.#isAwaited(url, owner));
    if (canWait && ageMs < UNCLEAR_MS && mayFollow()) return { status: 'unclear', waitMs: UNCLEAR_MS - ageMs };
    const isOutdated = hasNewLogin && lacked.some((pubkey) => !lacks.includes(pubkey));
    if (isOutdated && !isLasting) return { status: 'outdated' };
    const pubkeys = isOutdated ? lacked : lacks;
    // What earlier visits have shown only counts now, because a relay that accepts logins may have begun to hide events.
    const mayLackSome = filters.some((filter) => asksForGroups(filter) || mayHide(url, filter, showsToAll));
    return pubkeys.length > 0 && mayLackSome ? { status: 'hidden', pubkeys, isAll } : { status: 'whole' };
  }

  /** Call it with the wraps that a relay sends: one for which nobody has logged in shows that it doesn't hide them. */
  noteWrap(connection: RelayConnection, { kind, pubkey, tags }: NostrEvent): void {
    const { challenge, url } = connection;
    if (challenge === undefined || showsToAll(url, kind)) return;
    const recipients = tags.flatMap(([name, value]) => (name === 'p' && value ? [value] : []));
    // Relays may show what is sent to nobody, and anybody can publish that.
    if (recipients.length === 0 || [pubkey, ...recipients].some((owner) => this.#mayKnow(url, owner))) return;
    noteOpenKind(url, kind);
    // Others may show everything to anybody who has logged in, no matter as whom.
    if (!connection.isLoggedIn && !connection.isLoggingIn) noteRelayHabit(url, `shows ${kind}`);
  }

  /** Many relays refuse logins and hide nothing. Others would never count as read. */
  async #testWithoutLogin(connection: RelayConnection): Promise<void> {
    const { url } = connection;
    const kinds = [...WRAP_KINDS].filter((kind) => !showsToAll(url, kind));
    if (kinds.length === 0) return;
    const test = { isRunning: true };
    this.#tests.set(url, test);
    // An unanswered login may be the one that a wrap is shown for. The account's own can take long to sign, and the live
    // subscription is waiting.
    await waitWhile(() => streamKeysAwaitingAuth(url).length > 0, LIVE_LOGIN_WAIT_MS);
    const request = kinds.map((kind) => ({ kinds: [kind], limit: TRIED_WRAPS }));
    await connection.query(request, { timeoutMs: LOGIN_WAIT_MS }).catch(() => {});
    test.isRunning = false;
    connection.reviewAnswers();
  }

  #refute(trusted: Set<string>, url: string): void {
    if (!trusted.delete(url)) return;
    refutedMs.set(url, steadyMs());
    refuted.notify(url);
  }

  #isLoggedIn(url: string, owner: string): boolean {
    if (owner === this.#account()?.pubkey) return isAccountAccepted(url) === true;
    return isStreamAccepted(url, owner);
  }

  /** Whether the relay may consider the user or stream logged in. */
  #mayKnow(url: string, owner: string): boolean {
    return mayBeLoggedIn(url, owner) || (owner === this.#account()?.pubkey && isAccountAccepted(url) !== false);
  }

  #isAwaited(url: string, owner: string): boolean {
    if (owner === this.#account()?.pubkey) return isAccountAccepted(url) === undefined;
    return streamKeysAwaitingAuth(url, [owner]).length > 0;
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
      // What the live subscription misses is only found much later.
      if (turn === 'first' && this.#tests.get(connection.url)?.isRunning) return true;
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

const showsToAll = (relay: string, kind: number): boolean =>
  isOpenKind(relay, kind) || hasRelayHabit(relay, `shows ${kind}`);

/** Whether the relay may hide events that match until a login. */
const mayHide = (relay: string, { kinds = [] }: NostrFilter, isShown = isOpenKind): boolean =>
  kinds.some((kind) => WRAP_KINDS.has(kind) && !isShown(relay, kind));

/** Those to whom relays may show what matches: its authors and recipients. */
const ownersOf = ({ authors = [], '#p': recipients = [] }: NostrFilter): string[] => [...authors, ...recipients];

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
