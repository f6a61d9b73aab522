// Private channels have editions that every member sees, but their names and settings are encrypted with the channel's
// key.
import { bytesToHex } from '@noble/hashes/utils.js';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { decryptNip44 } from '#src/core/nostr/nip44.ts';
import { deriveChannelStreamKey } from '../keys/stream-keys.ts';
import type { ChannelKey, ChannelMetadata, Epoch, FoldedChannel } from '../types.ts';
import { normalizeChannelMetadata } from './channel-metadata.ts';

type PrivateChannelSeal = NonNullable<FoldedChannel['sealed']>;

export type ChannelKeys = Pick<ChannelKey, 'id' | 'key' | 'epoch'> & Partial<Pick<ChannelKey, 'name' | 'priors'>>;

export interface PrivateChannelExtras {
  /** The member who created the channel. They see it for as long as they may manage channels. */
  readonly creator?: Pubkey;
  /** When the channel became private, in milliseconds. */
  readonly publicUntil?: number;
}

export type OpenedChannelSeal = PrivateChannelExtras & { readonly metadata: ChannelMetadata };

const opened = new BoundedMap<string, OpenedChannelSeal>(2_048);

export const channelKeyForEpoch = ({ epoch, key, priors }: ChannelKeys, wanted: Epoch): Uint8Array | undefined =>
  epoch === wanted ? key : priors?.find((prior) => prior.epoch === wanted)?.key;

/** Returns `undefined` without the key, or if the seal was made for another edition. */
export function openPrivateChannelSeal(seal: PrivateChannelSeal, keys: ChannelKeys): OpenedChannelSeal | undefined {
  const key = channelKeyForEpoch(keys, seal.epoch);
  if (!key) return undefined;
  const { convKey } = deriveChannelStreamKey(key, keys.id, seal.epoch);
  const name = `${bytesToHex(convKey)}|${seal.prevHex ?? ''}|${seal.sealed}`;
  const known = opened.get(name);
  if (known) return known;
  const channel = readSeal(seal, convKey);
  if (!channel) return undefined;
  registerExitReset('private channels', clearPrivateChannelSealCache);
  opened.set(name, channel);
  return channel;
}

function readSeal({ prevHex, sealed }: PrivateChannelSeal, convKey: Uint8Array): OpenedChannelSeal | undefined {
  const content = parseJsonObject(decryptOrNothing(convKey, sealed) ?? '');
  if (!content) return undefined;
  const { creator, deleted: _, prev, private: __, public_until: publicUntil, ...rest } = content;
  if ((isHex64(prev) ? prev : undefined) !== prevHex) return undefined;
  const metadata = normalizeChannelMetadata({ ...rest, private: true });
  if (!metadata) return undefined;
  return {
    metadata,
    ...(isHex64(creator) && { creator: creator as Pubkey }),
    ...(Number.isSafeInteger(publicUntil) && { publicUntil: publicUntil as number }),
  };
}

function decryptOrNothing(convKey: Uint8Array, payload: string): string | undefined {
  try {
    return decryptNip44(convKey, payload);
  } catch {
    return undefined; // encrypted with another key, or not a seal at all
  }
}

export const clearPrivateChannelSealCache = (): void => opened.clear();
