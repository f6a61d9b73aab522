// Checks the translations against the app's texts.
import { existsSync, readFileSync } from 'node:fs';
import { CATALOGS, translatedLanguages } from './catalog-files.ts';
import { catalogFaults } from './catalog-rules.ts';
import { listMessages } from './message-list.ts';

/** Languages that have not all their texts yet. Nobody is offered them. */
const UNFINISHED = `${CATALOGS}/unfinished`;

/** Prints a line for each fault; true when there is none. Without names it checks all languages that people can choose. */
export function checkCatalogs(languages: readonly string[]): boolean {
  const english = new Map(listMessages().map(({ id, defaultMessage }) => [id, defaultMessage]));
  const wanted = languages.length > 0 ? languages : translatedLanguages();
  return wanted.map((language) => checkCatalog(language, english)).every(Boolean);
}

function checkCatalog(language: string, english: ReadonlyMap<string, string>): boolean {
  const finished = `${CATALOGS}/${language}.json`;
  const unfinished = `${UNFINISHED}/${language}.json`;
  const file = existsSync(finished) ? finished : unfinished;
  if (!existsSync(file)) {
    console.error(`${file} is missing`);
    return false;
  }
  const source = readFileSync(file, 'utf8');
  const isWhole = file === finished;
  const texts = isWhole ? english : translatedOnly(source, english);
  const faults = catalogFaults(language, source, texts);
  for (const fault of faults) console.error(`${file}: ${fault}`);
  const missing = english.size - texts.size;
  if (missing > 0) console.log(`${file}: ${missing} of ${english.size} messages are still to be translated`);
  else if (!isWhole) console.log(`${file} has all messages. Move it to ${CATALOGS}, and people can choose it`);
  return faults.length === 0;
}

/** What is still to be done is no fault of a catalog that grows. */
function translatedOnly(source: string, english: ReadonlyMap<string, string>): ReadonlyMap<string, string> {
  return new Map([...english].filter(([id]) => source.includes(`\n  ${JSON.stringify(id)}: `)));
}
