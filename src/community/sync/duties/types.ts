import type { GuestbookHistory, GuestbookStates } from '#src/community/protocol/guestbook/types.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import type { ChannelRekeyRequest, KeyAccess } from '../rekey/types.ts';

export interface DutyGuestbook {
  readonly members: GuestbookStates;
  readonly history: GuestbookHistory;
  /** Whether every relay that answered was read completely, so that missing members haven't joined. */
  readonly isWalked: boolean;
}

/** The data of a community on this device. */
export interface DutyView {
  readonly community: Community;
  readonly control: ControlState;
  readonly guestbook: DutyGuestbook;
}

/** What one run of the duties works with. */
export interface DutyContext {
  readonly access: KeyAccess;
  /** The latest data; `undefined` if the community has been left. */
  readonly now: () => DutyView | undefined;
  /**
   * Requests the entries, and optionally the guestbook, from relays. Resolves to `false` if they couldn't be read
   * completely.
   */
  readonly freshen: (withGuestbook?: boolean) => Promise<boolean>;
  /** Folds the stored data again. */
  readonly refresh: () => Promise<void>;
  readonly rekeyChannel?: (request: ChannelRekeyRequest) => Promise<unknown>;
  /** Whether this device has changes that still have to be followed up. */
  readonly settle: boolean;
  /** The state before those changes. */
  readonly settledFrom?: ControlState;
  readonly signal: AbortSignal;
}

/** What higher folders have to provide. */
export interface DutySetup {
  readonly access: KeyAccess;
  readonly idHex: Community['idHex'];
  readonly loadGuestbook: (community: Community, control: ControlState) => Promise<DutyGuestbook>;
  /** Called when all relays have returned the complete guestbook. */
  readonly onGuestbookWalked: (community: Community) => void;
}
