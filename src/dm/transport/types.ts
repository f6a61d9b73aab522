import type { TimelineEntry } from '#src/chat/timeline/entries/types.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { DmFocus } from '../types.ts';

export interface DmSendOptions {
  /** Whether the user has agreed to send old-style messages (NIP-04) in this conversation. */
  readonly allowLegacy?: boolean;
}

/** A private conversation as its page needs it, with messages of both kinds. */
export interface DmTransportControls {
  readonly transport: TimelineTransport;
  /** The messages, and notices of changes to their lifetime. */
  readonly entries: readonly TimelineEntry[];
  readonly focus: DmFocus;
  /** When the newest message arrived, in unix seconds; 0 when there is none. */
  readonly latestAt: number;
  /** Whether old-style messages are being fetched and none is known yet. */
  readonly syncing: boolean;

  /** The lifetime of new messages in seconds; 0 if they don't expire. */
  readonly disappearingTimer: number;
  /** Like `disappearingTimer`, but waits until it has been loaded. */
  readonly resolveDisappearingTimer: () => Promise<number>;
  readonly setDisappearingTimer: (seconds: number) => Promise<void>;

  /** Messages whose text hasn't been decrypted. */
  readonly encryptedIds: ReadonlySet<string>;
  /** The private messages (NIP-17). All others are old-style. */
  readonly dm17Ids: ReadonlySet<string>;
  /** Whether new messages are sent privately (NIP-17). */
  readonly canDm17: boolean;
  /** Whether the user has chosen to write old-style messages here. */
  readonly legacyPinned: boolean;

  /** Call it when an encrypted message scrolls into view. */
  readonly decryptVisible: (id: string) => void;
  /** Call it when the user chooses to decrypt a message. */
  readonly decryptOne: (id: string) => void;
  readonly decryptAll: () => void;
  /** Whether the user has declined automatic decryption. */
  readonly decryptDeclined: boolean;
  readonly hasEncrypted: boolean;

  /**
   * Resolves when the message is in the conversation. Rejects with a `LegacyFallbackRequired` when it could only be
   * sent as an old-style message, which the user must agree to.
   */
  readonly send: (content: string, tags: string[][], options?: DmSendOptions) => Promise<void>;
}
