import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { EditionAuthority } from '../types.ts';

/** Who invited a member, by which of their links. */
export interface InviteAttribution {
  readonly creator: string;
  readonly label?: string;
}

/** One fact about one member. Times are milliseconds. */
export interface GuestbookEntry {
  readonly pubkey: Pubkey;
  /** "refounded": left out when the community was founded anew. */
  readonly state: 'join' | 'leave' | 'kick' | 'refounded';
  readonly ms: number;
  readonly rumorId: EventId;
  /** Written for the member by whoever re-founded the community. */
  readonly fromSnapshot: boolean;
  readonly invite?: InviteAttribution;
}

export type GuestbookStates = ReadonlyMap<Pubkey, GuestbookEntry>;
/** All entries of each member, in the order of their times. */
export type GuestbookHistory = ReadonlyMap<Pubkey, readonly GuestbookEntry[]>;

/** The members who moved along when the community was founded anew. */
export interface RefoundSnapshot {
  /** The time of its first part, in milliseconds. */
  readonly cut: number;
  readonly base: ReadonlySet<Pubkey>;
  readonly rumorId: EventId;
}

export interface MemberTimeout {
  readonly by: Pubkey;
  /** Unix seconds, like `until`. */
  readonly fromSecs: number;
  readonly until: number;
  readonly ms: number;
  readonly rumorId: EventId;
}

export interface MemberNickname {
  readonly nick: string;
  readonly ms: number;
  readonly rumorId: EventId;
  readonly author: Pubkey;
}

/** What every fold of the guestbook asks before a rumor counts. */
export interface AdmissionContext {
  readonly nowMs: number;
  readonly banned?: ReadonlySet<Pubkey>;
}

export interface GuestbookContext extends AdmissionContext {
  canKick(author: Pubkey, target: Pubkey, authority: EditionAuthority | undefined, ms: number): boolean;
  /** Who may write snapshots at an address; without it, whoever is among `snapshotAuthorities` may anywhere. */
  readonly snapshotAuthorityOf?: ReadonlyMap<Pubkey, Pubkey>;
  readonly snapshotAuthorities?: ReadonlySet<Pubkey>;
  /** Only entries about these members; without it, all. */
  readonly about?: ReadonlySet<Pubkey>;
  /** The guestbook of the current root. */
  readonly live?: { readonly pk: Pubkey; readonly refounder?: Pubkey };
}
