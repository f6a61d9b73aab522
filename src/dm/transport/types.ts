import type { TimelineEntry } from '#src/chat/timeline/entries/types.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { DmFocus } from '../types.ts';

export interface DmSendOptions {
  /** The person has agreed that messages of this conversation may go out the old way (NIP-04). */
  readonly allowLegacy?: boolean;
}

/** A private conversation as its page needs it, whichever way its messages came. */
export interface DmTransportControls {
  readonly transport: TimelineTransport;
  /** The messages, with notices of changes to how long messages stay. */
  readonly entries: readonly TimelineEntry[];
  readonly focus: DmFocus;
  /** When the newest message came, in unix seconds; 0 when there is none. */
  readonly latestAt: number;
  /** Old-style messages are being fetched, and none is known yet. */
  readonly syncing: boolean;

  /** How long new messages stay, in seconds; 0 for good. */
  readonly disappearingTimer: number;
  /** The same, also before it has been read. */
  readonly resolveDisappearingTimer: () => Promise<number>;
  readonly setDisappearingTimer: (seconds: number) => Promise<void>;

  /** Messages whose text has not been decrypted. */
  readonly encryptedIds: ReadonlySet<string>;
  /** All others are old-style messages. */
  readonly dm17Ids: ReadonlySet<string>;
  /** New messages go out privately (NIP-17). */
  readonly canDm17: boolean;
  /** The person wants to write the old way here. */
  readonly legacyPinned: boolean;

  /** For an encrypted message that comes into sight. */
  readonly decryptVisible: (id: string) => void;
  /** For one that the person has chosen. */
  readonly decryptOne: (id: string) => void;
  readonly decryptAll: () => void;
  /** The person does not want messages decrypted unasked. */
  readonly decryptDeclined: boolean;
  readonly hasEncrypted: boolean;

  /**
   * Resolves when the message stands in the conversation. Rejects with a `LegacyFallbackRequired` when it could only go
   * out the old way, which the person has to agree to.
   */
  readonly send: (content: string, tags: string[][], options?: DmSendOptions) => Promise<void>;
}
