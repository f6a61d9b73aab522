import { type HashtagAliases, normalizeHashtag } from '#src/community/admin/metadata/hashtag-aliases.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { channelMessageKey } from '../shared-place.ts';
import { messageChannelId } from './topic-moves.ts';

export interface PopularHashtag {
  readonly tag: string;
  readonly count: number;
  readonly participants: ReadonlySet<string>;
  readonly latest: TimelineMessage;
}

/** Counts the hashtags of messages between `since` and `until`, in Unix seconds. Aliases count as one hashtag. */
export function popularHashtags(
  messages: readonly TimelineMessage[],
  tagsOf: (message: TimelineMessage) => readonly string[],
  aliases: HashtagAliases,
  since: number,
  until: number,
): readonly PopularHashtag[] {
  const canonical = new Map(Object.entries(aliases).flatMap(([tag, others]) => others.map((other) => [other, tag])));
  const counted = new Set<string>();
  const found = new Map<string, { count: number; participants: Set<string>; latest: TimelineMessage }>();
  for (const message of messages) {
    const channelId = messageChannelId(message);
    const key = channelMessageKey(channelId ?? '', message.id);
    const isInTime = message.created_at >= since && message.created_at <= until;
    if (!channelId || !isInTime || counted.has(key)) continue;
    counted.add(key);
    const tags = tagsOf(message).flatMap((raw) => normalizeHashtag(raw) ?? []);
    for (const tag of new Set(tags.map((each) => canonical.get(each) ?? each))) {
      const entry = found.get(tag) ?? { count: 0, participants: new Set<string>(), latest: message };
      entry.count++;
      entry.participants.add(message.pubkey);
      if (message.created_at > entry.latest.created_at) entry.latest = message;
      found.set(tag, entry);
    }
  }
  return [...found]
    .map(([tag, entry]) => ({ tag, ...entry }))
    .toSorted((a, b) => b.count - a.count || b.latest.created_at - a.latest.created_at || a.tag.localeCompare(b.tag));
}
