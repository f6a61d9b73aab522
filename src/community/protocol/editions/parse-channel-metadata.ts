import { parseJsonObject } from '#src/core/shapes.ts';
import { parseEpoch } from '../keys/key-info.ts';
import { normalizeChannelGitEntry } from '../rules/channel-git.ts';
import type { ChannelMetadata, FoldedChannel } from '../types.ts';
import { normalizeChannelMetadata } from './channel-metadata.ts';

export interface ChannelContent {
  readonly metadata: ChannelMetadata;
  /** The encrypted content of a private channel, for the holders of its key. */
  readonly sealed?: Pick<NonNullable<FoldedChannel['sealed']>, 'epoch' | 'sealed'>;
}

/** Parses the content of a channel's edition, whether public or encrypted. */
export function parseChannelMetadata(text: string): ChannelContent | undefined {
  const content = parseJsonObject(text);
  if (!content) return undefined;
  const { deleted, private: isPrivate, sealed } = content;
  if (typeof isPrivate !== 'boolean' || !(deleted === undefined || typeof deleted === 'boolean')) return undefined;
  if (isPrivate && typeof sealed === 'string') {
    const epoch = parseEpoch(content.epoch);
    if (epoch === undefined) return undefined;
    return { metadata: { name: '', private: true, ...(deleted && { deleted }) }, sealed: { epoch, sealed } };
  }
  const metadata = normalizeChannelMetadata(content);
  return metadata && { metadata: normalizeChannelGitEntry(metadata) };
}
