import { parseJsonObject } from '#src/core/local-storage.ts';
import { parseEpoch } from '../keys/key-info.ts';
import { isRecord, parseHexId } from '../roster/content-values.ts';
import { isValidRankKey } from '../roster/rank-key.ts';
import { truncateName } from '../roster/truncate-name.ts';
import { normalizeChannelGitEntry } from '../rules/channel-git.ts';
import type { ChannelMetadata, FoldedChannel } from '../types.ts';
import { isAtMostBytes } from './community-metadata.ts';

export const TOPIC_MAX_BYTES = 1_024;

export interface ChannelContent {
  readonly metadata: ChannelMetadata;
  /** All of a private channel but that it exists, for the holders of its key. */
  readonly sealed?: Pick<NonNullable<FoldedChannel['sealed']>, 'epoch' | 'sealed'>;
}

/** What a channel's edition says, in public or sealed. */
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
  return metadata && { metadata };
}

/** A channel needs a name; other members that are out of order are left out. */
export function normalizeChannelMetadata(content: Readonly<Record<string, unknown>>): ChannelMetadata | undefined {
  const { category, custom, name, position, topic, ...rest } = content;
  if (typeof name !== 'string' || !(custom === undefined || isRecord(custom))) return undefined;
  const shortName = truncateName(name);
  if (!shortName) return undefined;
  return normalizeChannelGitEntry({
    private: false,
    ...rest,
    name: shortName,
    ...(isValidRankKey(position) && { position }),
    ...(typeof category === 'string' && parseHexId(category) && { category }),
    ...(typeof topic === 'string' && topic !== '' && isAtMostBytes(topic, TOPIC_MAX_BYTES) && { topic }),
    ...(custom && { custom }),
  });
}
