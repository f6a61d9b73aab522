import { isRecord } from '#src/core/shapes.ts';
import { parseHexId } from '../roster/content-values.ts';
import { isValidRankKey } from '../roster/rank-key.ts';
import { truncateName } from '../roster/truncate-name.ts';
import type { ChannelMetadata } from '../types.ts';
import { isAtMostBytes } from '../roster/content-values.ts';

export const TOPIC_MAX_BYTES = 1_024;

/** Requires a name and drops other invalid fields. `custom` is validated by the code that reads it. */
export function normalizeChannelMetadata(content: Readonly<Record<string, unknown>>): ChannelMetadata | undefined {
  const { category, custom, name, position, topic, ...rest } = content;
  if (typeof name !== 'string' || !(custom === undefined || isRecord(custom))) return undefined;
  const shortName = truncateName(name);
  if (!shortName) return undefined;
  return {
    private: false,
    ...rest,
    name: shortName,
    ...(isValidRankKey(position) && { position }),
    ...(typeof category === 'string' && parseHexId(category) && { category }),
    ...(typeof topic === 'string' && topic !== '' && isAtMostBytes(topic, TOPIC_MAX_BYTES) && { topic }),
    ...(custom && { custom }),
  };
}
