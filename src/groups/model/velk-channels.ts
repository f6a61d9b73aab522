// Reads what velk workspace servers publish about their channels, and counts votes on forum posts.
import { VELK_FORUM_VOTE_KIND, VELK_SYSTEM_EVENT_KIND } from '#src/core/nostr/velk-kinds.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { type Tags, tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { isNewer } from './fold-group-timeline.ts';
import { lastTargetId } from '#src/chat/timeline/fold/thread-tags.ts';

/** The group's metadata event. */
interface ChannelMetadataEvent {
  readonly tags: Tags;
}

const CHANNEL_TYPES = ['forum', 'dm', 'workflow', 'stream'] as const;
export type VelkChannelType = (typeof CHANNEL_TYPES)[number];

/** A notice from the server in a channel, such as a new member or topic. */
export interface VelkSystemEvent {
  readonly type: string;
  readonly actor?: string;
  readonly target?: string;
  readonly topic?: string;
  readonly purpose?: string;
  readonly visibility?: string;
  readonly ttlSeconds?: number;
}

export interface VelkVoteTally {
  readonly up: number;
  readonly down: number;
  readonly mine?: { readonly eventId: string; readonly value: '+' | '-' };
}

export function velkChannelType({ tags }: ChannelMetadataEvent): VelkChannelType {
  const named = tagValue(tags, 't');
  return CHANNEL_TYPES.find((type) => type === named) ?? (tags.some(([name]) => name === 'hidden') ? 'dm' : 'stream');
}

export const velkChannelTopic = ({ tags }: ChannelMetadataEvent): string | undefined =>
  tagValue(tags, 'topic') || undefined;

export const isVelkChannelArchived = ({ tags }: ChannelMetadataEvent): boolean => tagValue(tags, 'archived') === 'true';

export function parseVelkSystemEvent({ kind, content }: TimelineMessage): VelkSystemEvent | undefined {
  const notice = kind === VELK_SYSTEM_EVENT_KIND ? parseJsonObject(content) : undefined;
  const text = (name: string) => (typeof notice?.[name] === 'string' ? notice[name] : undefined);
  const type = text('type');
  const ttl = notice?.['ttl_seconds'];
  if (type === undefined) return undefined;
  return {
    type,
    actor: text('actor'),
    target: text('target'),
    topic: text('topic'),
    purpose: text('purpose'),
    visibility: text('visibility'),
    ttlSeconds: typeof ttl === 'number' ? ttl : undefined,
  };
}

/** By post. The newest vote of each user counts. Remove deleted votes first. */
export function tallyVelkVotes(events: readonly TimelineMessage[], me?: string): Map<string, VelkVoteTally> {
  const newest = new Map<string, { readonly target: string; readonly vote: TimelineMessage; value: '+' | '-' }>();
  for (const vote of events) {
    const target = vote.kind === VELK_FORUM_VOTE_KIND ? lastTargetId(vote.tags) : undefined;
    const value = vote.content.trim();
    if (!target || (value !== '+' && value !== '-')) continue;
    const key = `${target}:${vote.pubkey}`;
    const known = newest.get(key);
    if (!known || isNewer(vote, known.vote)) newest.set(key, { target, vote, value });
  }
  const tallies = new Map<string, VelkVoteTally>();
  for (const { target, vote, value } of newest.values()) {
    const { up, down, mine } = tallies.get(target) ?? { up: 0, down: 0 };
    tallies.set(target, {
      up: up + Number(value === '+'),
      down: down + Number(value === '-'),
      mine: vote.pubkey === me ? { eventId: vote.id, value } : mine,
    });
  }
  return tallies;
}
