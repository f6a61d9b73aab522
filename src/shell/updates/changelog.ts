// Parses the changelog files that are served with the app.
import { getEffectiveLocale } from '#src/i18n/locale-choice.ts';

export interface ChangelogRelease {
  readonly version: string;
  /** As written: year, month, day. */
  readonly date: string;
  readonly summary?: string;
  readonly sections: readonly ChangelogSection[];
}

interface ChangelogSection {
  readonly category: string;
  readonly items: readonly string[];
}

interface OpenRelease extends ChangelogRelease {
  readonly summaryLines: string[];
  readonly sections: { readonly category: string; readonly items: string[] }[];
}

const RELEASE = /^## \[([^\]]+)\]\s*-\s*(\S.*)$/;
const CATEGORY = '### ';
const ITEM = '- ';
/** The category of items without a heading. */
const DEFAULT_CATEGORY = 'Changed';
const MAX_SUMMARY_CHARS = 60;

/** In the order of the file, which is newest first. */
export function parseChangelog(markdown: string): ChangelogRelease[] {
  const releases: OpenRelease[] = [];
  for (const line of markdown.split('\n')) {
    const [, version, date = ''] = RELEASE.exec(line) ?? [];
    if (version) releases.push({ version, date: date.trim(), summaryLines: [], sections: [] });
    else readLine(line, releases.at(-1));
  }
  return releases.map(({ summaryLines, ...release }) =>
    summaryLines.length > 0 ? { ...release, summary: summaryLines.join(' ') } : release,
  );
}

function readLine(line: string, release: OpenRelease | undefined): void {
  if (!release) return;
  const { sections, summaryLines } = release;
  const text = line.trim();
  if (line.startsWith(CATEGORY)) {
    sections.push({ category: line.slice(CATEGORY.length).trim(), items: [] });
  } else if (line.startsWith(ITEM)) {
    if (sections.length === 0) sections.push({ category: DEFAULT_CATEGORY, items: [] });
    sections.at(-1)?.items.push(typesetChangelogItem(line.slice(ITEM.length)));
  } else if (text && !text.startsWith('#')) {
    const section = sections.at(-1);
    if (section) section.items.push(typesetChangelogItem(text));
    else summaryLines.push(text);
  }
}

/** Inserts proper dashes, and keeps the last word from wrapping onto its own line. */
const typesetChangelogItem = (text: string): string =>
  text
    .replaceAll(' -- ', ' — ')
    .replace(/(?<=\w)--(?=\w)/g, '–')
    .replace(/ (?=\S+$)/, '\u00A0');

/** A one-line summary of a release; `undefined` if the changelog can't be read. */
export async function changelogSummary(version: string): Promise<string | undefined> {
  try {
    const releases = await fetchChangelog(getEffectiveLocale());
    const release = releases.find((each) => each.version === version) ?? releases[0];
    const text = release?.summary ?? release?.sections[0]?.items[0];
    return text && truncateAtWord(text, MAX_SUMMARY_CHARS);
  } catch {
    return undefined;
  }
}

/** Reads the changelog in Russian or English. */
export async function fetchChangelog(locale: string, signal?: AbortSignal): Promise<ChangelogRelease[]> {
  const response = await fetch(locale.startsWith('ru') ? '/CHANGELOG.ru.md' : '/CHANGELOG.md', { signal });
  if (!response.ok) throw new Error(`The changelog can't be read: HTTP ${response.status}`);
  return parseChangelog(await response.text());
}

export function truncateAtWord(text: string, maxChars: number): string {
  if (text.length <= maxChars) return text;
  const cut = text.slice(0, maxChars).trimEnd();
  const lastSpace = cut.lastIndexOf(' ');
  // Cuts through a long word rather than leaving much of the line empty.
  return `${lastSpace > 0.6 * maxChars ? cut.slice(0, lastSpace).trimEnd() : cut}…`;
}
