import type { GuestbookHistory, GuestbookStates } from '#src/community/protocol/guestbook/types.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import type { ChannelRekeyRequest, KeyAccess } from '../rekey/types.ts';

export interface DutyGuestbook {
  readonly members: GuestbookStates;
  readonly history: GuestbookHistory;
  /** Every relay that answered was read to the end: who is missing has not joined. */
  readonly isWalked: boolean;
}

/** A community as this device knows it. */
export interface DutyView {
  readonly community: Community;
  readonly control: ControlState;
  readonly guestbook: DutyGuestbook;
}

/** What one run of the duties works with. */
export interface DutyContext {
  readonly access: KeyAccess;
  /** The newest view; nothing once the community has been left. */
  readonly now: () => DutyView | undefined;
  /** Asks the relays for the entries, and for the guestbook too. False when they could not be read to the end. */
  readonly freshen: (withGuestbook?: boolean) => Promise<boolean>;
  /** Folds again what the device has by now. */
  readonly refresh: () => Promise<void>;
  readonly rekeyChannel?: (request: ChannelRekeyRequest) => Promise<unknown>;
  /** This device has changed something that is still to be followed up. */
  readonly settle: boolean;
  /** What was there before. */
  readonly settledFrom?: ControlState;
  readonly signal: AbortSignal;
}

/** What only higher folders know. */
export interface DutySetup {
  readonly access: KeyAccess;
  readonly idHex: Community['idHex'];
  readonly loadGuestbook: (community: Community, control: ControlState) => Promise<DutyGuestbook>;
  /** Hears when all relays have given the whole guestbook. */
  readonly onGuestbookWalked: (community: Community) => void;
}
