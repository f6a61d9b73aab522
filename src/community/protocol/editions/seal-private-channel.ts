import { encryptForStream } from '../codec/stream-cipher.ts';
import { deriveChannelStreamKey } from '../keys/stream-keys.ts';
import { normalizeChannelGitEntry } from '../rules/channel-git.ts';
import type { ChannelMetadata, Epoch, FoldedChannel, Hex64 } from '../types.ts';
import {
  channelKeyForEpoch,
  type ChannelKeys,
  type OpenedChannelSeal,
  openPrivateChannelSeal,
  type PrivateChannelExtras,
} from './private-channel-seal.ts';

/** Builds the content of a private channel's edition. `prevHex` is the hash of the previous edition. */
export function sealPrivateChannelMetadata(
  metadata: ChannelMetadata,
  key: Uint8Array,
  channelId: Uint8Array,
  epoch: Epoch,
  prevHex?: Hex64,
  { creator, publicUntil }: PrivateChannelExtras = {},
): string {
  const { deleted, private: _, ...fields } = metadata;
  const text = JSON.stringify({
    ...fields,
    ...(creator && { creator }),
    ...(publicUntil !== undefined && { public_until: publicUntil }),
    prev: prevHex ?? null,
  });
  const { convKey } = deriveChannelStreamKey(key, channelId, epoch);
  const sealed = encryptForStream(convKey, text);
  return JSON.stringify({ private: true, epoch: epoch.toString(), sealed, ...(deleted && { deleted }) });
}

/**
 * Encrypts a channel's content for its current key. Returns `undefined` if the present seal is up to date or nothing is
 * known. `earlier`: the channel's latest content that these keys can open.
 */
export function resealPrivateChannel(
  { deleted, isPrivate, metadata, sealed }: FoldedChannel,
  keys: ChannelKeys,
  prevHex: Hex64 | undefined,
  earlier?: OpenedChannelSeal,
): string | undefined {
  if (!isPrivate || deleted) return undefined;
  const seal = (content: ChannelMetadata, extras?: PrivateChannelExtras): string | undefined =>
    content.name ? sealPrivateChannelMetadata(content, keys.key, keys.id, keys.epoch, prevHex, extras) : undefined;
  if (!sealed) return seal(metadata);
  if (sealed.epoch > keys.epoch) return undefined;
  const current = openPrivateChannelSeal(sealed, keys);
  const sealAgain = (last: OpenedChannelSeal) => seal(normalizeChannelGitEntry(last.metadata), last);
  if (current) return sealed.epoch === keys.epoch ? undefined : sealAgain(current);
  if (!channelKeyForEpoch(keys, sealed.epoch)) return undefined;
  // Two members have replaced the key concurrently, and this seal uses the one that lost. At least the name is always
  // known.
  return earlier ? sealAgain(earlier) : seal({ name: keys.name ?? '', private: true });
}
