import {
  curationKey,
  DEFAULT_CURATION_KEYWORD,
  DEFAULT_DISCOVER_CURATION,
  isDefaultCurationKeyword,
  parseCurationSource,
  splitCurationInput,
} from '#src/community/admin/listings/curation/curation-source.ts';

/** Whom a setting names, as somebody has written them. Those of the program while nobody has chosen any. */
export function curationEntries(setting: string): string[] {
  const text = setting.trim() || DEFAULT_DISCOVER_CURATION;
  return text.toLowerCase() === 'none' ? [] : splitCurationInput(text);
}

/** The same for the same curator, however they are written. */
function curationEntryKey(token: string): string {
  if (isDefaultCurationKeyword(token)) return DEFAULT_CURATION_KEYWORD;
  const parsed = parseCurationSource(token);
  return parsed.ok ? curationKey(parsed.curation) : token;
}

/** What is new in the text goes behind what is there. */
export function addCurationEntries(entries: readonly string[], text: string): string[] {
  const known = new Set(entries.map(curationEntryKey));
  const added = splitCurationInput(text).filter((token) => {
    const key = curationEntryKey(token);
    const isNew = !known.has(key);
    known.add(key);
    return isNew;
  });
  return [...entries, ...added];
}
