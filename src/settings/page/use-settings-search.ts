import { useLayoutEffect, useState, type RefObject } from 'react';
import { filterSettings, searchWords, SECTION, settingsSearchRanges } from './filter-settings.ts';

const HIGHLIGHT = 'settings-search';

/**
 * Keeps the container's content filtered and highlighted, even when panes change. Returns the number of visible
 * sections.
 */
export function useSettingsSearch(container: RefObject<Element | null>, query: string): number {
  const [count, setCount] = useState(0);
  useLayoutEffect(() => {
    const element = container.current;
    if (!element) return undefined;
    const words = searchWords(query);
    const apply = () => {
      setCount(filterSettings(element, query));
      const sections = [...element.querySelectorAll(SECTION)];
      markRanges(sections.flatMap((section) => settingsSearchRanges(section, words)));
    };
    apply();
    if (words.length === 0) return undefined;
    let frame = 0;
    const observer = new MutationObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(apply);
    });
    observer.observe(element, { childList: true, characterData: true, subtree: true });
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
      markRanges([]);
    };
  }, [container, query]);
  return count;
}

/** Older browsers only filter. */
function markRanges(ranges: readonly Range[]): void {
  if (typeof Highlight === 'undefined') return;
  if (ranges.length > 0) CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
  else CSS.highlights.delete(HIGHLIGHT);
}
