// The records of an encrypted community that its protocol, its sync and its screens share.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';

/** 64 lowercase hex characters without a brand of their own: control entities, hashes. */
export type Hex64 = string;

/** A counter of key generations, unsigned 64 bits: decimal text in tags, a number in the list's JSON. */
export type Epoch = bigint;

export interface StreamKey {
  readonly pk: Pubkey;
  readonly convKey: Uint8Array;
  readonly sk?: Uint8Array;
  /** Only certified writers hold the key that signs here, so the wrap's own signature counts. */
  readonly restricted?: true;
}

export interface StreamRumor {
  readonly id: EventId;
  readonly pubkey: Pubkey;
  readonly created_at: number;
  readonly kind: number;
  readonly tags: string[][];
  readonly content: string;
}

export type SealKind = 20013 | 20014;

export interface PlainRumor {
  readonly rumorId: EventId;
  readonly author: Pubkey;
  readonly kind: number;
  readonly content: string;
  readonly tags: string[][];
  /** When it was written, by its own account: `created_at` with the milliseconds of its tag. */
  readonly ms: number;
  readonly createdAt: number;
  readonly streamPk?: Pubkey;
  readonly sealKind?: SealKind;
  readonly channelIdHex?: ChannelId;
  readonly epoch?: Epoch;
}

export interface OpenedRumorRow extends PlainRumor {
  readonly wrapId: EventId;
  readonly streamPk: Pubkey;
  readonly sealKind: SealKind;
  readonly seal: NostrEvent;
}

/** Counts the editions of one entity, from 1. */
export type EditionVersion = bigint;

export interface EditionAuthority {
  readonly entityId: Uint8Array;
  readonly version: EditionVersion;
  readonly editionHash: Uint8Array;
}

export interface ControlEdition {
  readonly author: Pubkey;
  readonly vsk: string;
  readonly entityId: Uint8Array;
  readonly version: EditionVersion;
  readonly prevHash?: Uint8Array;
  readonly content: string;
  readonly selfHash: Uint8Array;
  readonly binding?: Uint8Array;
  readonly createdAt: number;
  readonly rumorId: Uint8Array;
  readonly authority?: EditionAuthority;
  readonly opened: PlainRumor;
}

/** The newest edition of an entity that this device has accepted; an older one never replaces it. */
export interface EditionFloor {
  readonly version: EditionVersion;
  readonly hash: Uint8Array;
  readonly rumorId?: Hex64;
  readonly author?: Pubkey;
  readonly vsk?: string;
  readonly rebased?: true;
}

export interface Role {
  readonly roleId: Hex64;
  readonly name: string;
  readonly position: number;
  readonly permissions: bigint;
  readonly scope: { readonly kind: 'server' } | { readonly kind: 'channel'; readonly channelId: string };
  readonly color: number;
  readonly display?: true;
  readonly mentionable?: true;
  readonly rank?: string;
  readonly extra?: Readonly<Record<string, unknown>>;
}

export interface Grant {
  readonly member: Pubkey;
  readonly roleIds: readonly Hex64[];
  readonly controlWrap?: string;
}

/** What one target may do differently in one scope: a channel, or the category it follows. */
export interface PermissionOverwrite {
  readonly scope: Hex64;
  readonly target: { readonly kind: 'everyone' } | { readonly kind: 'role' | 'member'; readonly id: Hex64 };
  readonly allow: bigint;
  readonly deny: bigint;
}

export interface Roster {
  readonly roles: readonly Role[];
  readonly grants: readonly Grant[];
  readonly everyone?: bigint;
  readonly legacyChannels?: readonly Hex64[];
  readonly overwrites?: readonly PermissionOverwrite[];
  readonly syncs?: ReadonlyMap<Hex64, Hex64>;
  readonly creators?: ReadonlyMap<Hex64, Pubkey>;
}

/** Kept in the channel's control edition; the edition's codec says which fields are read. */
export interface ChannelMetadata {
  readonly name: string;
  readonly private: boolean;
  readonly deleted?: boolean;
  readonly topic?: string;
  readonly category?: string;
  /** A rank key among the channels of a category. */
  readonly position?: string;
  readonly [extra: string]: unknown;
}

export interface CommunityMetadata {
  readonly name: string;
  readonly description?: string;
  readonly relays: readonly string[];
  readonly [extra: string]: unknown;
}

export interface ChannelCategory {
  readonly idHex: Hex64;
  readonly name: string;
  readonly position?: string;
  readonly deleted: boolean;
  readonly extra: Readonly<Record<string, unknown>>;
}

export interface FoldedChannel {
  readonly channelIdHex: ChannelId;
  readonly name: string;
  readonly isPrivate: boolean;
  readonly deleted: boolean;
  readonly metadata: ChannelMetadata;
  readonly sealed?: { readonly epoch: Epoch; readonly sealed: string; readonly prevHex?: Hex64 };
}

/** Permissions that a member keeps for past editions only: the ones whose hashes `heads` holds. */
export interface TenureEntry {
  readonly position: number;
  readonly bits: bigint;
  readonly heads: ReadonlySet<Hex64>;
}

export type SealedTenure = ReadonlyMap<Pubkey, readonly TenureEntry[]>;

/** What an entry of a writer log says. A writer or open entry ends the writer epoch before it. */
export type WriterSpell =
  | {
      readonly kind: 'writer';
      readonly epoch: number;
      /** The address under which writers publish during this epoch. */
      readonly pk: Pubkey;
      /** The community's root epoch when the writer epoch began. */
      readonly root: number;
      readonly by: Pubkey;
      readonly certifier?: Pubkey;
    }
  | { readonly kind: 'open' }
  | { readonly kind: 'stop'; readonly writer: Pubkey }
  | { readonly kind: 'other' };

export interface WriterLogEntry {
  /** Milliseconds. */
  readonly at: number;
  readonly spell: WriterSpell;
  /** Members this version doesn't know; they are written back as they came. */
  readonly extra: Readonly<Record<string, unknown>>;
}

/** The time, in milliseconds, during which a writer address was valid; without `to` it still is. */
export interface WriterSpan {
  readonly epoch: number;
  readonly pk: Pubkey;
  readonly from: number;
  readonly to?: number;
  readonly certifier?: Pubkey;
}

/** Who could write to a channel when: the latest entries, and the spans that have rolled out of them. */
export interface WriterLog {
  readonly channel: ChannelId;
  readonly entries: readonly WriterLogEntry[];
  readonly retired: readonly (WriterSpan & { readonly to: number })[];
  readonly extra: Readonly<Record<string, unknown>>;
}

/** A key, wrapped for each of its recipients, as it is read from a channel's access stream. */
export interface AccessDelivery {
  readonly deliverer: Pubkey;
  /** "access" for keys; "history" for read access to past epochs. */
  readonly form: string;
  readonly scopeIdHex: Hex64;
  readonly newEpoch: Epoch;
  /** The address of a writer key, or the public key of a certifier. */
  readonly writer?: Pubkey;
  readonly certs: readonly (readonly [member: Pubkey, certificate: string])[];
  /** Which part it is of all deliveries that began a writer epoch. */
  readonly mint?: readonly [part: number, count: number];
  readonly blobs: readonly { readonly locator: Hex64; readonly wrapped: string }[];
}

/** What all control entries of a community amount to. Every member's device folds the same state. */
export interface ControlState {
  readonly roster: Roster;
  readonly ownerHex: Pubkey;
  readonly metadata?: CommunityMetadata;
  readonly channels: ReadonlyMap<Hex64, FoldedChannel>;
  readonly banned: ReadonlySet<Pubkey>;
  readonly bannedAt: ReadonlyMap<Pubkey, number>;
  readonly liveInviteLinks: ReadonlySet<Hex64>;
  readonly registriesByCreator: ReadonlyMap<Pubkey, readonly string[]>;
  readonly pinLists: ReadonlyMap<Hex64, { readonly content: string; readonly author: Pubkey }>;
  readonly signals: ReadonlyMap<string, { readonly content: unknown; readonly author: Pubkey; readonly at: number }>;
  readonly heads: ReadonlyMap<Hex64, EditionFloor>;
  readonly headEditions: ReadonlyMap<Hex64, ControlEdition>;
  readonly incomplete: ReadonlySet<Hex64>;
  readonly categories?: ReadonlyMap<Hex64, ChannelCategory>;
  readonly rankedRoster?: true;
  readonly tenure?: SealedTenure;
  readonly writers?: ReadonlyMap<Hex64, WriterLog>;
  readonly ledgerContents?: ReadonlyMap<Hex64, string>;
  readonly everyoneServed?: boolean;
  readonly rosterComplete?: boolean;
}

/**
 * What a fold remembers for the next one, which may lack editions that this one had. It is stored as JSON, so its maps
 * are plain objects.
 */
export interface ControlSnapshotHints {
  /** When a member was last banned, in seconds. */
  readonly banMarks?: Readonly<Record<Pubkey, number>>;
  readonly channels?: readonly FoldedChannel[];
  readonly categories?: readonly ChannelCategory[];
  readonly everyone?: bigint;
  readonly legacyChannels?: readonly Hex64[];
  readonly banned?: ReadonlySet<Pubkey>;
  readonly overwrites?: readonly PermissionOverwrite[];
  /** The category that a channel follows. */
  readonly syncs?: Readonly<Record<Hex64, Hex64>>;
  /** The texts of writer logs by their entity. */
  readonly writers?: Readonly<Record<Hex64, string>>;
  readonly roleIds?: readonly Hex64[];
  readonly grantees?: readonly Pubkey[];
  readonly roleManagers?: readonly Pubkey[];
  /** The entities in which somebody vouches for what a former moderator has written. */
  readonly tenures?: readonly Hex64[];
}

export interface HeldRoot {
  readonly epoch: Epoch;
  readonly key: Uint8Array;
  readonly retiredAt?: number;
  readonly refounder?: Pubkey;
  readonly controlPk?: Pubkey;
}

export interface ChannelKey {
  readonly id: Uint8Array;
  readonly key: Uint8Array;
  readonly epoch: Epoch;
  readonly name: string;
  readonly priors: readonly { readonly key: Uint8Array; readonly epoch: Epoch; readonly retiredAt?: number }[];
}

/** A joined community with every key that this member holds. */
export interface Community {
  readonly id: Uint8Array;
  readonly idHex: CommunityId;
  readonly owner: Pubkey;
  readonly ownerSalt: Uint8Array;
  readonly root: Uint8Array;
  readonly rootEpoch: Epoch;
  readonly controlPk?: Pubkey;
  readonly controlRoot?: Uint8Array;
  /** Those that this member has held before. Members sent them reports, and may still do so for a while. */
  readonly formerControlRoots?: readonly Pick<HeldRoot, 'epoch' | 'key'>[];
  readonly heldRoots: readonly HeldRoot[];
  readonly privateChannels: readonly ChannelKey[];
  readonly relays: readonly RelayUrl[];
  readonly name: string;
  readonly refounder?: Pubkey;
}

export interface ChannelStream {
  readonly epoch: Epoch;
  readonly group: StreamKey;
  readonly retiredAt?: number;
  readonly writer?: {
    readonly epoch: number;
    readonly from: number;
    readonly to?: number;
    readonly certifier?: Pubkey;
  };
}

export interface CommunityChannel {
  readonly id: Uint8Array;
  readonly idHex: ChannelId;
  readonly name: string;
  readonly isPrivate: boolean;
  readonly category?: string;
  readonly categoryId?: Hex64;
  readonly position?: number;
  readonly positionKey?: string;
  readonly topic?: string;
  /** What features keep with the channel, such as its names in other languages. */
  readonly custom?: unknown;
  readonly view?: 'chat' | 'forum' | 'voice';
  readonly publicUntil?: number;
  /** Whoever has the key of its room may enter. */
  readonly voice: { readonly room: Required<Pick<StreamKey, 'pk' | 'sk'>>; readonly mediaKey: Uint8Array };
  readonly streams: readonly ChannelStream[];
  readonly current: ChannelStream;
}

/** One write to a channel: a message, a reaction, an edit, a deletion, a vote. */
export interface ChannelSendInput {
  readonly content: string;
  readonly kind?: number;
  readonly replyTo?: { readonly id: string; readonly kind: number; readonly pubkey: string; readonly tags: string[][] };
  readonly target?: string;
  readonly targetKind?: number;
  readonly targetPubkey?: string;
  readonly extraTags?: string[][];
  readonly ms?: number;
  /** It is dated no earlier: what it takes the place of may come from a clock that was ahead. */
  readonly minMs?: number;
  /** Absent: the channel's own timer. `null`: never. */
  readonly expiration?: number | null;
  readonly bypassRateLimit?: boolean;
  /** Called when the outbox has the message, before anybody is asked to sign it. */
  readonly onKept?: () => void;
}
