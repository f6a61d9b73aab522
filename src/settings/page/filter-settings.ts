// The search reads what the panes show, not an index: whatever a pane draws can be found, also what arrives later.

const HIDDEN = 'data-search-hidden';
const GROUP = '[data-settings-group]';
export const SECTION = '[data-settings-section]';
const BODY = '[data-settings-body]';

export const searchWords = (query: string): string[] => query.toLowerCase().split(/\s+/).filter(Boolean);

/** Hides every row, section and pane without a match, and says how many sections are left. */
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
    // Every row, not only the first that matches.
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

/** Where the words stand in what a section shows. */
export function settingsSearchRanges(section: Element, words: readonly string[]): Range[] {
  const ranges: Range[] = [];
  const texts = document.createTreeWalker(section, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (text.parentElement?.closest(`[${HIDDEN}]`)) continue;
    const content = text.data.toLowerCase();
    // Some letters have another length in lower case, and then the places would be wrong.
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
