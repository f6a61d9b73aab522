import { useContext } from 'react';
import { EmojiTextContext, type EventTags } from '#src/shell/ui/people/people-context.ts';

export interface HighlightedTextProps {
  readonly text: string;
  /** The search text. */
  readonly query: string;
  /** They contain the custom emoji of the text. */
  readonly tags?: EventTags | undefined;
}

const NO_TAGS: EventTags = [];

/** Highlights all occurrences of the search text, ignoring case. */
export function HighlightedText({ query, tags = NO_TAGS, text }: HighlightedTextProps) {
  const drawEmojiText = useContext(EmojiTextContext);
  return splitByQuery(text, query).map((piece, at) => {
    const drawn = drawEmojiText({ text: piece, tags });
    return at % 2 === 1 ? (
      <mark key={at} className="rounded-xs bg-primary/25 text-inherit">
        {drawn}
      </mark>
    ) : (
      <span key={at}>{drawn}</span>
    );
  });
}

/** Every second piece is a match. */
export function splitByQuery(text: string, query: string): string[] {
  const wanted = query.trim();
  return wanted ? text.split(new RegExp(`(${wanted.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)})`, 'gi')) : [text];
}
