/**
 * Removes characters that reverse the text direction, with which "moc.knab" or "gpj.exe" could be displayed as
 * something else. Right-to-left scripts don't need them.
 */
export const withoutDirectionOverrides = (text: string): string => text.replace(/[\u202D\u202E]/g, '');

interface TextEvent {
  readonly content: string;
  readonly tags: readonly (readonly string[])[];
}

/** Removes these characters from all texts of an event. Returns the same event if it has none. */
export function withPlainTexts<Event extends TextEvent>(event: Event): Event {
  const { content, tags } = event;
  const plainTags = tags.map((tag) => tag.map(withoutDirectionOverrides));
  const plainContent = withoutDirectionOverrides(content);
  const isPlain = plainContent === content && String(plainTags) === String(tags);
  return isPlain ? event : { ...event, content: plainContent, tags: plainTags };
}
