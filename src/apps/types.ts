// How a mini-app and the conversation that it runs in talk to each other.

/** One change of the state that all who use an app share. */
export interface WebxdcStateUpdate {
  readonly payload: unknown;
  readonly info?: string | undefined;
  readonly document?: string | undefined;
  readonly summary?: string | undefined;
}

/** As a conversation lists it. */
export interface ListedUpdate extends WebxdcStateUpdate {
  /** The same for good, on every device. */
  readonly id: string;
}

export type UpdateNotes = Omit<WebxdcStateUpdate, 'payload'>;

/** The same object while none of its members changes. */
export interface MiniAppSync {
  /** Oldest first. */
  readonly stateUpdates: readonly ListedUpdate[];
  /** Throws with a text for the app when the update is too long to travel. */
  readonly sendState: (payload: unknown, notes: UpdateNotes) => void;
  readonly onRealtime: (listener: (bytes: Uint8Array) => void) => () => void;
  readonly sendRealtime: (bytes: Uint8Array) => void;
  /** Resolves when data in real time reach somebody. Without it they do at once. */
  readonly realtimeReady?: (() => Promise<void>) | undefined;
}
