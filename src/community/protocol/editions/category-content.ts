import { parseJsonObject } from '#src/core/shapes.ts';
import { isValidRankKey } from '../roster/rank-key.ts';
import { truncateName } from '../roster/truncate-name.ts';
import type { ChannelCategory } from '../types.ts';

export function parseCategory(text: string): Omit<ChannelCategory, 'idHex'> | undefined {
  const content = parseJsonObject(text);
  if (!content) return undefined;
  const { deleted, name, position, ...extra } = content;
  if (deleted === true) return { name: '', deleted, extra: {} };
  return {
    name: typeof name === 'string' ? truncateName(name) : '',
    ...(isValidRankKey(position) && { position }),
    deleted: false,
    extra,
  };
}
