import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import type { PlainRumor } from '../types.ts';

/** In a forum, only messages with a title start a post; all others are replies. */
export const hasForumTitle = ({ kind, tags }: Pick<PlainRumor, 'kind' | 'tags'>): boolean =>
  kind === CHAT_MESSAGE_KIND && visibleName(tagValue(tags, 'subject') ?? '') !== '';
