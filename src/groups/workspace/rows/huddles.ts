// Huddles: short voice rooms that members start from a channel.
import { VELK_HUDDLE_ENDED_KIND, VELK_HUDDLE_JOINED_KIND, VELK_HUDDLE_LEFT_KIND } from '#src/core/nostr/velk-kinds.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export interface Huddle {
  readonly participants: ReadonlySet<string>;
  readonly isEnded: boolean;
}

/** All events of a huddle contain the id of its room. */
export const huddleIdOf = rememberPerRow(({ content }: TimelineMessage): string | undefined => {
  const id = parseJsonObject(content)?.['ephemeral_channel_id'];
  return typeof id === 'string' && id ? id : undefined;
});

/** Whether someone has joined or left a huddle, or it has ended. */
export const isHuddleChange = ({ kind }: TimelineMessage): boolean =>
  kind >= VELK_HUDDLE_JOINED_KIND && kind <= VELK_HUDDLE_ENDED_KIND;

/** By id. `changes` are the events of a channel, oldest first. */
export function foldHuddles(changes: readonly TimelineMessage[]): ReadonlyMap<string, Huddle> {
  const huddles = new Map<string, { readonly participants: Set<string>; isEnded: boolean }>();
  for (const event of changes) {
    const { kind, tags } = event;
    const id = huddleIdOf(event);
    if (!id) continue;
    const huddle = huddles.get(id) ?? { participants: new Set(), isEnded: false };
    huddles.set(id, huddle);
    const person = tagValue(tags, 'p');
    if (kind === VELK_HUDDLE_ENDED_KIND) huddle.isEnded = true;
    else if (person && kind === VELK_HUDDLE_JOINED_KIND) huddle.participants.add(person);
    else if (person && kind === VELK_HUDDLE_LEFT_KIND) huddle.participants.delete(person);
  }
  return huddles;
}
