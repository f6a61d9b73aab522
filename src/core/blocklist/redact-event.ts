import type { Rumor } from '../contracts/events.ts';

/** What stays of a blocked person's message: its place in the thread, not a word of it. */
export const redactEvent = <Event extends Rumor>(event: Event, keptTags: ReadonlySet<string>): Event => ({
  ...event,
  content: '',
  tags: event.tags.filter(([name]) => name !== undefined && keptTags.has(name)),
});
