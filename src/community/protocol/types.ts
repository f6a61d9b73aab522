// The data types that the protocol, the sync and the UI of encrypted communities share.
import type { ChannelKind } from '#src/core/contracts/channel-kinds.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';

/** 64 lowercase hex characters that have no branded type, such as hashes and ids of control entities. */
export type Hex64 = string;

/** Generation of a key, unsigned 64 bits. A decimal string in tags, a number in the community list's JSON. */
export type Epoch = bigint;

export interface StreamKey {
  readonly pk: Pubkey;
  readonly convKey: Uint8Array;
  readonly sk?: Uint8Array;
  /** Only certified writers have the key that signs here, so the wrap's signature has to be verified. */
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
  /** The author's send time: `created_at` with the milliseconds from the "ms" tag. */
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

/** Version of an entity, starting at 1. */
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

/** The newest edition of an entity that this device has accepted. Older ones never replace it. */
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

/** Permission exceptions for one target in one scope, which is a channel or a category. */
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

/** Stored in the channel's control edition, whose codec determines which fields are read. */
export interface ChannelMetadata {
  readonly name: string;
  readonly private: boolean;
  readonly deleted?: boolean;
  readonly topic?: string;
  readonly category?: string;
  /** Rank key that orders the channels of a category. */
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

/** Permissions that a member keeps only for past editions: those whose hashes are in `heads`. */
export interface TenureEntry {
  readonly position: number;
  readonly bits: bigint;
  readonly heads: ReadonlySet<Hex64>;
}

export type SealedTenure = ReadonlyMap<Pubkey, readonly TenureEntry[]>;

/** The event recorded by an entry of a writer log. "writer" and "open" end the previous writer epoch. */
export type WriterSpell =
  | {
      readonly kind: 'writer';
      readonly epoch: number;
      /** The public key that writers sign with during this epoch. */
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
  /** In milliseconds. */
  readonly at: number;
  readonly spell: WriterSpell;
  /** Unknown fields, which are preserved when writing. */
  readonly extra: Readonly<Record<string, unknown>>;
}

/** The period during which a writer key was valid, in milliseconds. Still valid without `to`. */
export interface WriterSpan {
  readonly epoch: number;
  readonly pk: Pubkey;
  readonly from: number;
  readonly to?: number;
  readonly certifier?: Pubkey;
}

/**
 * Records who could write to a channel at which time: the latest entries, and the periods of older ones that were
 * removed.
 */
export interface WriterLog {
  readonly channel: ChannelId;
  readonly entries: readonly WriterLogEntry[];
  readonly retired: readonly (WriterSpan & { readonly to: number })[];
  readonly extra: Readonly<Record<string, unknown>>;
}

/** Copies of a key from a channel's access stream, each encrypted for one recipient. */
export interface AccessDelivery {
  readonly deliverer: Pubkey;
  /** "access" for keys; "history" for read access to past epochs. */
  readonly form: string;
  readonly scopeIdHex: Hex64;
  readonly newEpoch: Epoch;
  /** The address of a writer key, or the public key of a certifier. */
  readonly writer?: Pubkey;
  readonly certs: readonly (readonly [member: Pubkey, certificate: string])[];
  /** The part number and the total, if these deliveries started a writer epoch. */
  readonly mint?: readonly [part: number, count: number];
  readonly blobs: readonly { readonly locator: Hex64; readonly wrapped: string }[];
}

/** A community's state, folded from all its control editions. Every member's device computes the same. */
export interface ControlState {
  readonly roster: Roster;
  readonly ownerHex: Pubkey;
  readonly metadata?: CommunityMetadata;
  readonly channels: ReadonlyMap<Hex64, FoldedChannel>;
  readonly banned: ReadonlySet<Pubkey>;
  readonly bannedAt: ReadonlyMap<Pubkey, number>;
  /** Earlier ban lists that some bans rely on, because the author of the last one may not ban all of its members. */
  readonly banBasis?: readonly ControlEdition[];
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
 * What a fold keeps for the next one, which may lack some of its editions. Stored as JSON, so maps are plain objects.
 */
export interface ControlSnapshotHints {
  /** Time of each member's last ban, in seconds. */
  readonly banMarks?: Readonly<Record<Pubkey, number>>;
  readonly channels?: readonly FoldedChannel[];
  readonly categories?: readonly ChannelCategory[];
  readonly everyone?: bigint;
  readonly legacyChannels?: readonly Hex64[];
  readonly banned?: ReadonlySet<Pubkey>;
  readonly overwrites?: readonly PermissionOverwrite[];
  /** The category with which each channel is synced. */
  readonly syncs?: Readonly<Record<Hex64, Hex64>>;
  /** The content of writer logs by entity. */
  readonly writers?: Readonly<Record<Hex64, string>>;
  readonly roleIds?: readonly Hex64[];
  readonly grantees?: readonly Pubkey[];
  readonly roleManagers?: readonly Pubkey[];
  /** The entities in which members vouch for editions of former moderators. */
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

/** A joined community with all keys that this member has. */
export interface Community {
  readonly id: Uint8Array;
  readonly idHex: CommunityId;
  readonly owner: Pubkey;
  readonly ownerSalt: Uint8Array;
  readonly root: Uint8Array;
  readonly rootEpoch: Epoch;
  readonly controlPk?: Pubkey;
  readonly controlRoot?: Uint8Array;
  /** Control roots that this member had earlier. Reports were encrypted for them, and may still be for a while. */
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
  /** Data that features store with the channel, such as its names in other languages. */
  readonly custom?: unknown;
  readonly view?: ChannelKind;
  readonly publicUntil?: number;
  /** Everyone who has the room's key may join. */
  readonly voice: { readonly room: Required<Pick<StreamKey, 'pk' | 'sk'>>; readonly mediaKey: Uint8Array };
  readonly streams: readonly ChannelStream[];
  readonly current: ChannelStream;
}

/** Input for one event in a channel: a message, reaction, edit, deletion or vote. */
export interface ChannelSendInput {
  readonly content: string;
  readonly kind?: number;
  readonly replyTo?: { readonly id: string; readonly kind: number; readonly pubkey: string; readonly tags: string[][] };
  readonly target?: string;
  readonly targetKind?: number;
  readonly targetPubkey?: string;
  readonly extraTags?: string[][];
  readonly ms?: number;
  /** Earliest date for the event: what it replaces may have been dated by a clock that was ahead. */
  readonly minMs?: number;
  /** If omitted, the channel's own timer applies. `null`: never expires. */
  readonly expiration?: number | null;
  readonly bypassRateLimit?: boolean;
  /** Called when the outbox has stored the message, before the signer is asked. */
  readonly onKept?: () => void;
}
