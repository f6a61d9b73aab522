import { deviceMs, every, onClockCorrected } from '../clock.ts';
import { normalizeRelayList, normalizeRelayUrl } from '../config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayClient, RelayMessage, RelayPool, RequestOptions } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { logRelayEvent, logRelayOpen, logRelayReq } from '../debug/relay-log.ts';
import { syncLog } from '../debug/sync-log.ts';
import { onDesktopResume } from '../desktop/desktop-window.ts';
import { Listeners } from '../listeners.ts';
import { isPrivateHost } from '../urls/private-host.ts';
import { lazyModule } from '../waves.ts';
import type { GuestRelays } from './guest-relays.ts';
import { noteRelayClosed, noteRelayOpened } from './relay-cooldown.ts';
import { relayTimeSettled } from './relay-clock.ts';
import { RelayConnection } from './relay-connection.ts';
import { floodPauseLeftMs } from './relay-floods.ts';
import { GIFT_WRAP_KINDS } from './relay-frames.ts';
import type { OpenSocket } from './relay-link.ts';
import { RelayLogins } from './relay-logins.ts';
import { requestRelays, type RelaySets } from './relay-sets.ts';
import { publishToRelays, queryRelays, requestFromRelays } from './several-relays.ts';
import { isStrangeRelay } from './strange-relays.ts';
import { noteStreamSocketClosed, signNobodysLogin } from './stream-auth.ts';
import type { AuthAccount } from './user-auth.ts';

const loadGuests = lazyModule('page', () => import('./guest-relays.ts'));
const loadStrangersClient = lazyModule('page', () => import('./strangers-client.ts'));

export interface RelayPoolSetup {
  readonly relaySets: RelaySets;
  /** The account that logs in to relays; absent when signed out. */
  readonly account?: AuthAccount;
}

const RELAY_ADDRESS = /^wss?:\/\/[^/]/i;
const JUMP_CHECK_MS = 30_000;
/** A timer that is this late means that the device slept, and sleep kills sockets. */
const JUMP_MS = 90_000;
/** Relays accept logins whose timestamp is some minutes off, and not all report that they refused one. */
const LOGIN_TOLERANCE_MS = 60_000;

const openSockets = new Listeners<[url: string]>();

/** Notifies when a pool has opened a socket and sent unanswered events on it again. */
export const onRelaySocketOpen = (listener: (url: string) => void): Release => openSockets.subscribe(listener);

/**
 * The app's relays, with one connection each. Requests that name no relay go to the relays in the account's settings.
 */
export class RoutedRelayPool implements RelayPool {
  readonly relays = new Map<RelayUrl, RelayConnection>();
  readonly asGuest = {
    relay: (address: string): RelayClient => {
      const visit = () => this.#visit(address);
      if (!this.#isStrange(address)) return visit();
      return clientOf(async () =>
        (await loadStrangersClient()).strangersClient(visit, () => this.#setup.account?.pubkey),
      );
    },
  };
  /** Connections on which the account doesn't log in. */
  readonly #visited = new Set<RelayConnection>();
  #guests: Promise<GuestRelays> | undefined;
  readonly #openSocket: OpenSocket | undefined;
  readonly #logins: RelayLogins;
  #setup: RelayPoolSetup;
  #watchers = 0;

  constructor(setup: RelayPoolSetup, openSocket?: OpenSocket) {
    this.#setup = setup;
    this.#openSocket = openSocket;
    this.#logins = new RelayLogins(
      () => this.#setup.account,
      () => [...this.relays.values()].filter((connection) => !this.#visited.has(connection)),
    );
  }

  /** Open connections stay, unless another account signs in: it needs sockets with its own login. */
  configure(setup: RelayPoolSetup): void {
    const before = this.#setup.account?.pubkey;
    const now = setup.account?.pubkey;
    this.#setup = setup;
    if (before === now) return;
    this.#logins.forgetAccount();
    if (before && now) this.reconnect('account switched');
    else if (now) for (const connection of this.relays.values()) this.#logInAnew(connection);
  }

  /** Keeps the connections working. They are closed after the last release. */
  watch(): Release {
    this.#watchers++;
    let lastMs = deviceMs();
    const wake = () => {
      for (const relay of this.relays.values()) relay.wake();
    };
    const noteSleep = () => {
      const passedMs = deviceMs() - lastMs;
      lastMs += passedMs;
      if (passedMs > JUMP_MS) this.reconnect(`wall-clock jump (${Math.round(passedMs / 1000)}s)`);
    };
    globalThis.addEventListener?.('online', wake);
    // Returning users shouldn't have to wait for the next check.
    globalThis.document?.addEventListener('visibilitychange', noteSleep);
    const releases = [
      this.#logins.watch(),
      onDesktopResume(() => this.reconnect('resumed from suspend')),
      onClockCorrected((byMs) => {
        if (Math.abs(byMs) > LOGIN_TOLERANCE_MS) this.reconnect('logins were dated wrongly');
      }),
      every(JUMP_CHECK_MS, noteSleep),
      () => globalThis.removeEventListener?.('online', wake),
      () => globalThis.document?.removeEventListener('visibilitychange', noteSleep),
      () => {
        this.#watchers--;
        // React may end an effect and start it again immediately, and requests made in between shouldn't fail.
        setTimeout(() => {
          if (this.#watchers === 0) void this.close();
        }, 0);
      },
    ];
    return () => {
      for (const release of releases.splice(0)) release();
    };
  }

  reconnect(reason: string): void {
    for (const relay of this.relays.values()) {
      syncLog('auth', `${reason} — reconnecting ${relay.url}`);
      relay.reconnect();
    }
  }

  get writeRelays(): readonly RelayUrl[] {
    return this.#setup.relaySets.poolWriteRelays;
  }

  routeOf(filters: readonly NostrFilter[]): readonly RelayUrl[] {
    return requestRelays(this.#setup.relaySets, filters);
  }

  connect(): void {
    for (const url of this.routeOf([{}])) this.#connect(url).wake();
  }

  relay(address: string): RelayClient {
    if (this.#isStrange(address)) return this.asGuest.relay(address);
    const connection = this.#connect(address);
    if (this.#visited.delete(connection)) {
      void this.#guests?.then((guests) => guests.forget(connection.url));
      this.#logInAnew(connection);
    }
    return connection;
  }

  #logInAnew(connection: RelayConnection): void {
    if (this.#visited.has(connection)) return;
    // Many relays accept only one login per socket.
    if (connection.isNobodys) connection.reconnect();
    else this.#logins.answerOpenChallenge(connection);
  }

  group(urls: readonly string[]): RelayClient {
    const relays = () => this.#relaysOf(urls);
    return {
      query: async (filters, options) => queryRelays(relays(), filters, options),
      queryStrict: async (filters, options) => queryRelays(relays(), filters, options, false),
      req: (filters, options) => requestFromRelays(relays(), filters, options),
      event: async (event, options) => publishToRelays(relays(), event, options),
    };
  }

  async query(filters: readonly NostrFilter[], options?: RequestOptions): Promise<NostrEvent[]> {
    return queryRelays(this.#route(filters), filters, options);
  }

  req(filters: readonly NostrFilter[], options?: RequestOptions): AsyncIterable<RelayMessage> {
    return requestFromRelays(this.#route(filters), filters, options);
  }

  async event(event: NostrEvent, options?: RequestOptions): Promise<void> {
    const urls = this.#setup.relaySets.poolWriteRelays;
    logRelayEvent(urls, event);
    return publishToRelays(this.#relaysOf(urls), event, options);
  }

  async close(): Promise<void> {
    const connections = [...this.relays.values()];
    this.relays.clear();
    void this.#guests?.then((guests) => guests.clear());
    await Promise.all(connections.map((connection) => connection.close()));
  }

  #visit(address: string): RelayClient {
    const url = parseAddress(address);
    if (this.#isChosen(url)) return this.#connect(address);
    const isUsed = this.#isOwn(url);
    if (!isUsed && isPrivateHost(url)) {
      throw new Error(`Refusing to open a private address: ${JSON.stringify(address)}`);
    }
    return clientOf(async () => {
      const guests = await this.#openGuests();
      return isUsed ? guests.limit(this.#connect(address)) : guests.relay(url);
    });
  }

  #isStrange(address: string): boolean {
    return isStrangeRelay(address) && !this.#isOwn(parseAddress(address));
  }

  #isChosen(url: RelayUrl): boolean {
    return Object.values(this.#setup.relaySets).some((urls: readonly RelayUrl[]) => urls.includes(url));
  }

  /** Whether the account has chosen the relay or already uses it. */
  #isOwn(url: RelayUrl): boolean {
    const known = this.relays.get(url);
    return this.#isChosen(url) || (known !== undefined && !this.#visited.has(known));
  }

  #openGuests(): Promise<GuestRelays> {
    const open = (url: string) => {
      const known = this.relays.get(url as RelayUrl);
      if (known) return known;
      const connection = this.#connect(url);
      this.#visited.add(connection);
      return connection;
    };
    return (this.#guests ??= loadGuests().then(
      ({ GuestRelays: Guests }) => new Guests(open, (url) => this.#leave(url as RelayUrl)),
      (error: unknown) => {
        this.#guests = undefined;
        throw error;
      },
    ));
  }

  #leave(url: RelayUrl): void {
    const connection = this.relays.get(url);
    if (!connection || !this.#visited.delete(connection)) return;
    this.relays.delete(url);
    void connection.close();
  }

  #connect(address: string): RelayConnection {
    const url = parseAddress(address);
    let connection = this.relays.get(url);
    if (!connection) this.relays.set(url, (connection = this.#open(url)));
    return connection;
  }

  #route(filters: readonly NostrFilter[]): RelayClient[] {
    const urls = this.routeOf(filters);
    logRelayReq(urls, filters, filters.some((filter) => 'search' in filter) ? 'search' : 'pool');
    return this.#relaysOf(urls);
  }

  #relaysOf(urls: readonly string[]): RelayClient[] {
    return normalizeRelayList(urls).map((url) => this.relay(url));
  }

  #open(url: RelayUrl): RelayConnection {
    logRelayOpen(url);
    const connection: RelayConnection = new RelayConnection(url, {
      openSocket: this.#openSocket,
      skipVerify: (event) => GIFT_WRAP_KINDS.has(event.kind),
      answerChallenge: async (challenge) =>
        this.#visited.has(connection) ? relayTimeSettled() : this.#logins.answer(connection, challenge),
      signAsNobody: (challenge) =>
        this.#setup.account && !this.#visited.has(connection) ? undefined : signNobodysLogin(challenge, url),
      holdRequest: (filters, turn) =>
        this.#visited.has(connection) ? undefined : this.#logins.holdRequest(connection, filters, turn),
      lackedLogins: (filters) => (this.#visited.has(connection) ? [] : this.#logins.lackedLogins(connection, filters)),
      judgeAnswer: (answer) => this.#logins.judgeAnswer(connection, answer),
      onWrap: (event) => this.#logins.noteWrap(connection, event),
      onOpen: () => {
        noteRelayOpened(url);
        this.#logins.forgetSocket(url);
        if (connection.unansweredCount === 0) return;
        const count = connection.unansweredCount;
        syncLog('auth', `socket reopened for ${url} — retransmitting ${count} pending EVENT(s)`);
      },
      onReady: () => openSockets.notify(url),
      onClose: () => {
        // Meanwhile no socket is opened, which says nothing about the relay.
        if (floodPauseLeftMs(url) === 0) noteRelayClosed(url);
        noteStreamSocketClosed(url);
      },
      onLoginAnswer: (...answer) => {
        if (!this.#visited.has(connection)) this.#logins.noteAnswer(connection, ...answer);
      },
    });
    return connection;
  }
}

/** A client that opens when it is first used. */
const clientOf = (open: () => Promise<RelayClient>): RelayClient => ({
  query: async (filters, options) => (await open()).query(filters, options),
  queryStrict: async (filters, options) => (await open()).queryStrict(filters, options),
  event: async (event, options) => (await open()).event(event, options),
  async *req(filters, options) {
    yield* (await open()).req(filters, options);
  },
});

function parseAddress(address: string): RelayUrl {
  if (!RELAY_ADDRESS.test(address)) {
    throw new TypeError(`Refusing to open non-relay URL: ${JSON.stringify(address)}`);
  }
  return normalizeRelayUrl(address) ?? (address as RelayUrl);
}
