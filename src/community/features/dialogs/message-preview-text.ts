import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const MAX_LENGTH = 160;

/** A message's text in one or two lines. Empty if it has only files, or a content warning. */
export function messagePreviewText({ content, tags }: Pick<TimelineMessage, 'content' | 'tags'>): string {
  if (tags.some(([name]) => name === 'content-warning')) return '';
  return (tagValue(tags, 'subject') || content)
    .replace(/\|\|[\s\S]*?\|\|/g, '…')
    .replace(/!\[[^[\]]*\]\([^()]*\)/g, '')
    .replace(/\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(/(?:https?:\/\/|nostr:)\S*/gi, '')
    .replace(/^[ \t]*(?:[-*+]|\d+[.)])[ \t]+/gm, '')
    .replace(/[*_`>#]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_LENGTH);
}
