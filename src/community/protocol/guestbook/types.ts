import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { EditionAuthority } from '../types.ts';

/** Who invited a member, and with which of their links. */
export interface InviteAttribution {
  readonly creator: string;
  readonly label?: string;
}

/** One event in a member's history. Times are in milliseconds. */
export interface GuestbookEntry {
  readonly pubkey: Pubkey;
  /** "refounded": not carried over when the community got a new root. */
  readonly state: 'join' | 'leave' | 'kick' | 'refounded';
  readonly ms: number;
  readonly rumorId: EventId;
  /** Whether the entry was written for the member by the one who founded the current root. */
  readonly fromSnapshot: boolean;
  readonly invite?: InviteAttribution;
}

export type GuestbookStates = ReadonlyMap<Pubkey, GuestbookEntry>;
/** All entries of each member, in chronological order. */
export type GuestbookHistory = ReadonlyMap<Pubkey, readonly GuestbookEntry[]>;

/** The members who were carried over when the community got a new root. */
export interface RefoundSnapshot {
  /** The time of the earliest part, in milliseconds. */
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

/** What every guestbook fold needs to decide whether a rumor counts. */
export interface AdmissionContext {
  readonly nowMs: number;
  readonly banned?: ReadonlySet<Pubkey>;
}

/** The guestbook of one root. The first root has no `refounder`. */
export interface Guestbook {
  readonly pk: Pubkey;
  readonly refounder?: Pubkey;
}

export interface GuestbookContext extends AdmissionContext {
  canKick(author: Pubkey, target: Pubkey, authority: EditionAuthority | undefined, ms: number): boolean;
  /** Who may write snapshots, by address. If missing, all `snapshotAuthorities` may do so at any address. */
  readonly snapshotAuthorityOf?: ReadonlyMap<Pubkey, Pubkey>;
  readonly snapshotAuthorities?: ReadonlySet<Pubkey>;
  /** Only decode entries about these members. If missing, decode all. */
  readonly about?: ReadonlySet<Pubkey>;
  /** The guestbook of the current root. */
  readonly live?: Guestbook;
  /** The guestbooks of former roots, newest first. */
  readonly former?: readonly Guestbook[];
}
