// Determines the key that signs a message in a restricted channel, and the tags about its writer.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { wasKickedSince } from '#src/community/protocol/guestbook/guestbook-history.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelWriterKey } from '#src/community/protocol/keys/stream-keys.ts';
import {
  holdsSendInChannel,
  managesWriters,
  maySendInChannel,
} from '#src/community/protocol/roster/may-send-in-channel.ts';
import type { ControlState, StreamKey } from '#src/community/protocol/types.ts';
import { storedWriterCertificate, writerSecretFor } from './writer-keys.ts';
import {
  certifierOf,
  currentWriterSpan,
  hasActiveWriter,
  needsWriterKey,
  wasWriterStopped,
} from '#src/community/protocol/writers/writer-log.ts';
import { writerTags } from '#src/community/protocol/writers/writer-tags.ts';

/** What a member needs for writing in a channel's current writer epoch. */
export interface WriterKey {
  readonly epoch: number;
  readonly secret: Uint8Array;
  readonly sk: Uint8Array;
  readonly pk: Pubkey;
  /** Only needed if the epoch has a certifier. */
  readonly cert?: string;
}

/** `undefined` if the member may not write there, or lacks the key or its certificate. */
export function resolveWriterKey(
  state: ControlState,
  communityId: Uint8Array,
  channelIdHex: ChannelId,
  me: Pubkey,
  guestbookHistory?: GuestbookHistory,
): WriterKey | undefined {
  const log = state.writers?.get(channelIdHex);
  const span = log && currentWriterSpan(log);
  if (!span || !holdsSendInChannel(state, channelIdHex, me)) return undefined;
  const { epoch, from, pk } = span;
  const secret = writerSecretFor(bytesToHex(communityId) as CommunityId, channelIdHex, epoch, pk);
  const cert = storedWriterCertificate(communityId, log, epoch, me);
  if (!secret || (certifierOf(log, epoch) && !cert)) return undefined;
  if (wasWriterStopped(log, epoch, me, Number.MAX_SAFE_INTEGER)) return undefined;
  if (guestbookHistory && !managesWriters(state, me) && wasKickedSince(guestbookHistory, me, from)) return undefined;
  return { epoch, secret, sk: deriveChannelWriterKey(secret, parseHex32(channelIdHex), epoch).sk, pk, cert };
}

/** Whether to show the composer. `true` until everything is known. */
export function canSendInChannel(
  state: ControlState | undefined,
  communityId: Uint8Array | undefined,
  channelIdHex: ChannelId | undefined,
  me: Pubkey | undefined,
  guestbookHistory?: GuestbookHistory,
): boolean {
  if (!state || !communityId || !channelIdHex || !me) return true;
  if (!maySendInChannel(state, channelIdHex, me)) return false;
  return (
    !isRestricted(state, channelIdHex) ||
    resolveWriterKey(state, communityId, channelIdHex, me, guestbookHistory) !== undefined
  );
}

function isRestricted(state: ControlState, channelIdHex: ChannelId): boolean {
  const log = state.writers?.get(channelIdHex);
  return log !== undefined && hasActiveWriter(log);
}

export interface WriterBinding {
  readonly group: StreamKey;
  readonly tags: string[][];
}

/** The key and the tags for a message of this kind. `undefined` if it must not be sent. */
export function resolveWriterBinding(
  group: StreamKey,
  kind: number,
  state: ControlState | undefined,
  communityId: Uint8Array,
  channelIdHex: ChannelId,
  me: Pubkey,
  guestbookHistory?: GuestbookHistory,
): WriterBinding | undefined {
  if (!state || !isRestricted(state, channelIdHex) || !needsWriterKey(kind)) return { group, tags: [] };
  const writerKey = resolveWriterKey(state, communityId, channelIdHex, me, guestbookHistory);
  return (
    writerKey && { group: writerSigningGroup(writerKey, group), tags: writerTags(writerKey.epoch, writerKey.cert) }
  );
}

/** Signed with the writer key, and readable by everyone who has the channel's key. */
export const writerSigningGroup = (
  { sk, pk }: Required<Pick<StreamKey, 'sk' | 'pk'>>,
  { convKey }: StreamKey,
): StreamKey => ({ sk, pk, convKey });
