import type { Pubkey } from '#src/core/contracts/ids.ts';
import {
  isShortcode,
  isValidReactionContent,
  normalizeReactionContent,
} from '#src/chat/timeline/fold/reactions/reaction-content.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import { isRetracted } from './retracted-reactions.ts';
import type { ChatReactionGroup, ChatRow } from './types.ts';

interface GrowingGroup extends ChatReactionGroup {
  readonly reactors: Map<Pubkey, string>;
  url?: string;
  urls?: Map<Pubkey, string>;
}

/** By message and emoji. For each person and emoji, the last reaction counts unless it was withdrawn. */
export function foldReactions(
  rows: readonly ChatRow[],
  isDeletedByAuthor: (row: ChatRow) => boolean,
): Map<string, Map<string, ChatReactionGroup>> {
  const byTarget = new Map<string, Map<string, GrowingGroup>>();
  for (const row of rows) {
    const { rumorId, author, content } = row;
    const target = firstETagId(row);
    if (!target || !content || !isValidReactionContent(content)) continue;
    if (isRetracted(rumorId, author) || isDeletedByAuthor(row)) continue;

    const groups = byTarget.get(target) ?? new Map<string, GrowingGroup>();
    byTarget.set(target, groups);
    const key = normalizeReactionContent(content);
    const group = groups.get(key) ?? { reactors: new Map<Pubkey, string>() };
    groups.set(key, group);
    group.reactors.set(author, rumorId);
    const url = emojiUrlOf(row);
    if (!url) continue;
    group.url ??= url;
    group.urls ??= new Map();
    group.urls.set(author, url);
  }
  return byTarget;
}

function emojiUrlOf({ content, tags }: ChatRow): string | undefined {
  if (!isShortcode(content)) return undefined;
  const name = content.slice(1, -1);
  return tags.find((tag) => tag[0] === 'emoji' && tag[1] === name)?.[2];
}
