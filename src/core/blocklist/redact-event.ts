import type { Rumor } from '../contracts/events.ts';

/** Removes the content of a blocked user's message and keeps the tags that place it in its thread. */
export const redactEvent = <Event extends Rumor>(event: Event, keptTags: ReadonlySet<string>): Event => ({
  ...event,
  content: '',
  tags: event.tags.filter(([name]) => name !== undefined && keptTags.has(name)),
});
