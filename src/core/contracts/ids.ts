// Ids that must not be mixed up. Each type is created only by its parse function, which guarantees the format.

declare const brand: unique symbol;
type Branded<Name extends string> = string & { readonly [brand]: Name };

/** 64 lowercase hex characters: the public key of an account or of a stream. */
export type Pubkey = Branded<'Pubkey'>;
/** 64 lowercase hex characters: the id of an event or of a rumor. */
export type EventId = Branded<'EventId'>;
/** 64 lowercase hex characters: the id of an encrypted community. */
export type CommunityId = Branded<'CommunityId'>;
/** 64 lowercase hex characters: the id of a channel of an encrypted community. */
export type ChannelId = Branded<'ChannelId'>;
/** Created by `normalizeRelayUrl`, so different spellings of one relay's address compare equal. */
export type RelayUrl = Branded<'RelayUrl'>;

const HEX_64 = /^[0-9a-f]{64}$/;

export const isHex64 = (text: unknown): text is string => typeof text === 'string' && HEX_64.test(text);

export const parsePubkey = (text: unknown): Pubkey | undefined => (isHex64(text) ? (text as Pubkey) : undefined);
export const parseEventId = (text: unknown): EventId | undefined => (isHex64(text) ? (text as EventId) : undefined);
export const parseCommunityId = (text: unknown): CommunityId | undefined =>
  isHex64(text) ? (text as CommunityId) : undefined;
export const parseChannelId = (text: unknown): ChannelId | undefined =>
  isHex64(text) ? (text as ChannelId) : undefined;
