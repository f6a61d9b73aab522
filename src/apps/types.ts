// The interface between a mini-app and the conversation in which it runs.

/** One change of an app's shared state. */
export interface WebxdcStateUpdate {
  readonly payload: unknown;
  readonly info?: string | undefined;
  readonly document?: string | undefined;
  readonly summary?: string | undefined;
}

/** As listed by a conversation. */
export interface ListedUpdate extends WebxdcStateUpdate {
  /** Never changes, and is the same on every device. */
  readonly id: string;
}

export type UpdateNotes = Omit<WebxdcStateUpdate, 'payload'>;

/** Keeps its identity while its members are unchanged. */
export interface MiniAppSync {
  /** Oldest first. */
  readonly stateUpdates: readonly ListedUpdate[];
  /**
   * How often updates were listed that turned out not to count. They can't be taken back from a running app, so it has to
   * start again.
   */
  readonly withdrawals?: number;
  /** Throws with a message for the app when the update is too long to be sent. */
  readonly sendState: (payload: unknown, notes: UpdateNotes) => void;
  readonly onRealtime: (listener: (bytes: Uint8Array) => void) => () => void;
  readonly sendRealtime: (bytes: Uint8Array) => void;
  /** Resolves when real-time data can reach another participant. If undefined, it can immediately. */
  readonly realtimeReady?: (() => Promise<void>) | undefined;
}
