// What relays publish about their groups.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';

/** A group as described by its relay. */
export interface RelayGroup {
  readonly id: string;
  readonly relay: RelayUrl;
  readonly name: string;
  readonly picture?: string | undefined;
  readonly banner?: string | undefined;
  readonly about?: string | undefined;
  readonly isPrivate: boolean;
  readonly isRestricted: boolean;
  readonly isHidden: boolean;
  readonly isClosed: boolean;
  /** Whether it has a voice room. */
  readonly hasLivekit: boolean;
  readonly supportedKinds?: readonly number[] | undefined;
  readonly event: Rumor;
}

export interface GroupAdmin {
  readonly pubkey: Pubkey;
  readonly roles: readonly string[];
}

export interface GroupRole {
  readonly name: string;
  readonly description: string;
}

export interface RelayGroupState {
  readonly group?: RelayGroup | undefined;
  readonly admins: readonly GroupAdmin[];
  readonly members: readonly Pubkey[];
  readonly memberRoles: ReadonlyMap<Pubkey, string>;
  readonly roles: readonly GroupRole[];
}

/** A user's role on the whole relay. */
export type RelayMemberRole = 'owner' | 'admin' | 'member';

/** The user whose unread messages are counted, and the groups to include. */
export interface GroupReader {
  readonly me: string;
  readonly groupIds: readonly string[];
  readonly mutedPubkeys: ReadonlySet<string>;
  readonly lastReadSecs: (groupId: string) => number;
}
