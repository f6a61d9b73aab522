import { steadyMs } from '../clock.ts';
import { relayMessageSchema, type RelayFrame } from './relay-frames.ts';

/** The part of a WebSocket that a link uses. */
export type RelaySocket = Pick<WebSocket, 'send' | 'close' | 'onopen' | 'onmessage' | 'onclose' | 'onerror'>;
export type OpenSocket = (url: string) => RelaySocket;

interface LinkOwner {
  onOpen(): void;
  onFrame(frame: RelayFrame): void;
  /** The socket is gone; `wasOpen` is false when it never opened. */
  onLost(wasOpen: boolean): void;
  /** Whether a lost socket should be replaced. */
  isWanted(): boolean;
}

const CONNECT_TIMEOUT_MS = 15_000;
const MIN_RETRY_MS = 500;
const MAX_RETRY_MS = 60_000;
/** A socket that was open this long, or has brought events, has worked: the next try comes soon. */
const STABLE_MS = 30_000;

/** The socket to one relay, replaced with growing pauses for as long as its owner wants one. */
export class RelayLink {
  readonly #url: string;
  readonly #openSocket: OpenSocket;
  readonly #owner: LinkOwner;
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
    let socket: RelaySocket;
    try {
      socket = this.#openSocket(this.#url);
    } catch {
      // An address that the browser refuses fails like one that nobody answers.
      this.#timer = setTimeout(() => this.#owner.onLost(false), 0);
      return;
    }
    this.#socket = socket;
    this.#timer = setTimeout(() => this.#lose(), CONNECT_TIMEOUT_MS);
    socket.onopen = () => {
      clearTimeout(this.#timer);
      this.#openedMs = steadyMs();
      this.#owner.onOpen();
    };
    socket.onmessage = ({ data }) => {
      this.#heardMs = steadyMs();
      const frame = relayMessageSchema.safeParse(data);
      if (!frame.success) return;
      if (frame.data[0] === 'EVENT') this.#hasBroughtEvents = true;
      this.#owner.onFrame(frame.data);
    };
    socket.onclose = () => this.#lose();
    socket.onerror = () => {}; // a close follows and says as much
  }

  /** Replaces the socket at once: the old one may be dead without knowing it. */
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
      // A socket that is closing; what was underway is sent again on the next one.
    }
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
    // Many clients lose a relay at the same moment and should not all come back at the same moment.
    const retry = () => {
      if (this.#owner.isWanted()) this.connect();
    };
    this.#timer = setTimeout(retry, this.#retryMs * (1 + Math.random() / 2));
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
