// What relays say about the groups that they keep.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';

/** A group as its relay describes it. */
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
  /** It has a voice room. */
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

/** Who owns or runs the whole relay. */
export type RelayMemberRole = 'owner' | 'admin' | 'member';

/** Whose news are counted, and where. */
export interface GroupReader {
  readonly me: string;
  readonly groupIds: readonly string[];
  readonly mutedPubkeys: ReadonlySet<string>;
  readonly lastReadSecs: (groupId: string) => number;
}
