import { steadyMs } from '../clock.ts';
import { FloodGauge, floodPauseLeftMs, isReadable, subscriptionOf } from './relay-floods.ts';
import { relayMessageSchema, type RelayFrame } from './relay-frames.ts';

/** The part of a WebSocket that a link uses. */
export type RelaySocket = Pick<WebSocket, 'send' | 'close' | 'onopen' | 'onmessage' | 'onclose' | 'onerror'>;
export type OpenSocket = (url: string) => RelaySocket;

interface LinkOwner {
  onOpen(): void;
  /** Whether an event of this length is worth parsing. */
  expects(subscriptionId: string, chars: number): boolean;
  onFrame(frame: RelayFrame): void;
  /** The socket is gone. `wasOpen` is false if it never opened. */
  onLost(wasOpen: boolean): void;
  /** Whether a lost socket should be replaced. */
  isWanted(): boolean;
}

const CONNECT_TIMEOUT_MS = 15_000;
const MIN_RETRY_MS = 500;
const MAX_RETRY_MS = 60_000;
/** A socket that was open this long, or has delivered events, has worked, so the next attempt comes soon. */
const STABLE_MS = 30_000;

/** The socket to one relay. As long as its owner needs one, a lost socket is replaced, with growing pauses. */
export class RelayLink {
  readonly #url: string;
  readonly #openSocket: OpenSocket;
  readonly #owner: LinkOwner;
  readonly #gauge: FloodGauge;
  #socket: RelaySocket | undefined;
  #openedMs: number | undefined;
  #heardMs = -Infinity;
  #hasBroughtEvents = false;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #retryMs = MIN_RETRY_MS;
  #closed = false;

  constructor(url: string, owner: LinkOwner, openSocket: OpenSocket = (address) => new WebSocket(address)) {
    this.#url = url;
    this.#owner = owner;
    this.#gauge = new FloodGauge(url);
    this.#openSocket = openSocket;
  }

  get isOpen(): boolean {
    return this.#openedMs !== undefined;
  }

  /** For how long the current socket has been open. */
  get openForMs(): number {
    return this.#openedMs === undefined ? 0 : steadyMs() - this.#openedMs;
  }

  /** When the last frame came. */
  get heardMs(): number {
    return this.#heardMs;
  }

  /** Connects unless there is a socket already. */
  connect(): void {
    if (this.#socket || this.#closed) return;
    clearTimeout(this.#timer);
    if (floodPauseLeftMs(this.#url) > 0) {
      this.#timer = setTimeout(() => this.#lose(), 0);
      return;
    }
    let socket: RelaySocket;
    try {
      socket = this.#openSocket(this.#url);
    } catch {
      // A URL that the browser refuses is treated like a relay that can't be reached.
      this.#timer = setTimeout(() => this.#owner.onLost(false), 0);
      return;
    }
    this.#socket = socket;
    this.#timer = setTimeout(() => this.#lose(), CONNECT_TIMEOUT_MS);
    socket.onopen = () => {
      clearTimeout(this.#timer);
      this.#openedMs = steadyMs();
      this.#gauge.startSocket();
      this.#owner.onOpen();
    };
    socket.onmessage = ({ data }) => {
      this.#heardMs = steadyMs();
      if (this.#gauge.weighFrame(data)) return this.#lose();
      const text = data as string;
      const subscriptionId = subscriptionOf(text);
      const isEvent = subscriptionId !== undefined;
      if (isEvent && !this.#owner.expects(subscriptionId, text.length)) return;
      if (!isReadable(text.length, isEvent)) return;
      const frame = relayMessageSchema.safeParse(text);
      if (!frame.success) {
        if (isEvent) this.noteJunk(text.length);
        return;
      }
      if (frame.data[0] === 'AUTH' && this.#gauge.weighChallenge(frame.data[1])) return this.#lose();
      if (frame.data[0] === 'EVENT') this.#hasBroughtEvents = true;
      this.#owner.onFrame(frame.data);
    };
    socket.onclose = () => this.#lose();
    socket.onerror = () => {}; // `onclose` follows
  }

  /** Replaces the socket immediately: the old one may be dead without having noticed. */
  reconnect(): void {
    this.#retryMs = MIN_RETRY_MS;
    if (this.isOpen) this.#lose();
    else this.#drop();
    this.connect();
  }

  send(frame: readonly unknown[]): void {
    if (!this.isOpen) return;
    try {
      this.#socket?.send(JSON.stringify(frame));
    } catch {
      // The socket is closing. Unanswered frames are sent again on the next one.
    }
  }

  /** The relay has sent an event that is forged, or that nobody asked for. */
  noteJunk(chars: number): void {
    if (this.isOpen && this.#gauge.weighIdle(chars)) this.#lose();
  }

  close(): void {
    this.#closed = true;
    this.#drop();
  }

  #lose(): void {
    const wasOpen = this.isOpen;
    if (this.#hasBroughtEvents || this.openForMs >= STABLE_MS) this.#retryMs = MIN_RETRY_MS;
    this.#drop();
    this.#owner.onLost(wasOpen);
    if (this.#socket || !this.#owner.isWanted()) return;
    clearTimeout(this.#timer);
    // Jitter: clients that lose a relay at the same moment shouldn't all reconnect at the same moment.
    const retry = () => {
      if (this.#owner.isWanted()) this.connect();
    };
    const pauseMs = Math.max(this.#retryMs, floodPauseLeftMs(this.#url));
    this.#timer = setTimeout(retry, pauseMs * (1 + Math.random() / 2));
    this.#retryMs = Math.min(this.#retryMs * 2, MAX_RETRY_MS);
  }

  #drop(): void {
    clearTimeout(this.#timer);
    const socket = this.#socket;
    this.#socket = undefined;
    this.#openedMs = undefined;
    this.#hasBroughtEvents = false;
    if (!socket) return;
    socket.onopen = socket.onmessage = socket.onclose = null;
    socket.close();
  }
}
