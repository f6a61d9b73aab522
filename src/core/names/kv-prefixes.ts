// Prefixes of the device database's key-value store, one builder a purpose.

export const FOLDED_PREFIX = 'folded:';
export const foldedKey = (name: string) => `${FOLDED_PREFIX}${name}`;
/** Chunks of the ids of events whose signatures have been checked. */
export const VERIFIED_IDS_PREFIX = 'verified-ids:';
/** The derived stream keys of the last visit. */
export const STREAM_KEYS_KEY = 't2gkmemo';
/** A key that this device has minted for a rotation. */
export const mintedKey = (communityId: string, scope: string, epoch: bigint, prevCommit: string) =>
  foldedKey(`rekey-mint:${communityId}:${scope}:${epoch}:${prevCommit}`);
/** Read access to past epochs of channels. */
export const HISTORY_VIEWS_PREFIX = 't2hist:';
/** Secrets and certificates of write-restricted channels. */
export const WRITER_KEYS_PREFIX = 't2writer:';
/** Since when this account could post in a channel whose writer key it lacks. */
export const POSTABLE_SINCE_PREFIX = 't2wpost:';
/** The signed entries of the operator's blocklist that are in force. */
export const BLOCKLIST_KV_KEY = 'blocklist:events';
/** Texts that a signer has decrypted, by the hash of who, how and what. */
export const DECRYPTED_PREFIX = 'decrypt:';
