import {
  curationKey,
  DEFAULT_CURATION_KEYWORD,
  DEFAULT_DISCOVER_CURATION,
  isDefaultCurationKeyword,
  parseCurationSource,
  splitCurationInput,
} from '#src/community/admin/listings/curation/curation-source.ts';

/** The curators in a setting, as written by the user. An empty setting means the default ones. */
export function curationEntries(setting: string): string[] {
  const text = setting.trim() || DEFAULT_DISCOVER_CURATION;
  return text.toLowerCase() === 'none' ? [] : splitCurationInput(text);
}

/** The same key for the same curator, however it is written. */
function curationEntryKey(token: string): string {
  if (isDefaultCurationKeyword(token)) return DEFAULT_CURATION_KEYWORD;
  const parsed = parseCurationSource(token);
  return parsed.ok ? curationKey(parsed.curation) : token;
}

/** Appends the entries of a text that aren't in the list yet. */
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
