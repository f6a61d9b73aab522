// The search reads the rendered panes instead of an index. So everything that a pane renders can be found, even if it
// is loaded later.

const HIDDEN = 'data-search-hidden';
const GROUP = '[data-settings-group]';
export const SECTION = '[data-settings-section]';
const BODY = '[data-settings-body]';

export const searchWords = (query: string): string[] => query.toLowerCase().split(/\s+/).filter(Boolean);

/** Hides all rows, sections and panes without a match. Returns the number of sections left. */
export function filterSettings(container: Element, query: string): number {
  const words = searchWords(query);
  const matches = (text: string) => words.every((word) => text.includes(word));
  const show = (element: Element, isShown: boolean) => {
    if (element.hasAttribute(HIDDEN) === isShown) element.toggleAttribute(HIDDEN, !isShown);
    return isShown;
  };
  const filterSection = (section: Element): boolean => {
    const title = comparable(section.getAttribute('data-settings-title'));
    const body = section.matches(BODY) ? section : section.querySelector(BODY);
    // Must process every row, so it can't stop at the first match.
    const rows = [...(body?.children ?? [])].filter((row) =>
      show(row, matches(`${title} ${comparable(row.textContent)}`)),
    );
    return show(section, matches(title) || rows.length > 0);
  };
  let count = 0;
  for (const group of container.querySelectorAll(GROUP)) {
    const shown = [...group.querySelectorAll(SECTION)].filter(filterSection).length;
    show(group, shown > 0);
    count += shown;
  }
  return count;
}

/** The ranges of the words in a section's visible text. */
export function settingsSearchRanges(section: Element, words: readonly string[]): Range[] {
  const ranges: Range[] = [];
  const texts = document.createTreeWalker(section, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (text.parentElement?.closest(`[${HIDDEN}]`)) continue;
    const content = text.data.toLowerCase();
    // Some letters change their length in lower case, which would shift the positions.
    if (content.length !== text.length) continue;
    for (const word of words) {
      for (let at = content.indexOf(word); at >= 0; at = content.indexOf(word, at + word.length)) {
        const range = new Range();
        range.setStart(text, at);
        range.setEnd(text, at + word.length);
        ranges.push(range);
      }
    }
  }
  return ranges;
}

const comparable = (text: string | null): string => (text ?? '').toLowerCase().replace(/\s+/g, ' ');
