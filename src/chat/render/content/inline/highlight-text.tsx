'use no memo';

import type { ReactNode } from 'react';

/** Highlights every occurrence of the search term, ignoring case. `renderText` renders the pieces. */
export function highlightText(
  text: string,
  term: string | undefined,
  renderText: (piece: string) => ReactNode,
): ReactNode {
  const needle = term?.trim().toLowerCase();
  if (!needle) return renderText(text);
  const lowerText = text.toLowerCase();
  // Some letters change their length in lower case, so positions would no longer match.
  if (lowerText.length !== text.length) return renderText(text);
  const pieces: ReactNode[] = [];
  let at = 0;
  for (let found = lowerText.indexOf(needle); found >= 0; found = lowerText.indexOf(needle, at)) {
    if (found > at) pieces.push(<span key={at}>{renderText(text.slice(at, found))}</span>);
    at = found + needle.length;
    pieces.push(
      <mark key={found} className="rounded-xs bg-primary/35 text-inherit">
        {renderText(text.slice(found, at))}
      </mark>,
    );
  }
  if (at === 0) return renderText(text);
  if (at < text.length) pieces.push(<span key={at}>{renderText(text.slice(at))}</span>);
  return pieces;
}
