// Checks that translations are compatible with their English texts, so that every screen can format them.
import { parse, type MessageFormatElement, TYPE } from '@formatjs/icu-messageformat-parser';

/** The beginning of an entry in a catalog, each on its own line. */
const ENTRY = /^ {2}("(?:[^"\\]|\\.)*"): "/gm;
/**
 * Languages with other plural forms than "one" and "other". Forms that are only used for millions are left out, because
 * no text needs them.
 */
const PLURAL_FORMS: Readonly<Record<string, readonly string[]>> = {
  ja: ['other'],
  ru: ['one', 'few', 'many', 'other'],
};
/** A translation must contain these characters if and only if the English text does. */
const SIGNS = ['…', '...', ' · ', '›', '→', '×'];
/** Otherwise the apostrophe starts quoted text. */
const QUOTE_HINT = "before a brace or a tag write ’ and not '";
/** Names that are the same in every language. */
const NAMES = ['OSTREL', 'Tavrine', 'Velk', 'Sovra', 'Zemlor'];

/**
 * Returns one line per fault, with an instruction to fix it. `source` is the content of the catalog, `english` has the
 * app's texts by id.
 */
export function catalogFaults(language: string, source: string, english: ReadonlyMap<string, string>): string[] {
  const texts = parseCatalog(source);
  if (!texts) return ['This is no catalog: write one JSON object of ids and texts'];
  const ids = [...source.matchAll(ENTRY)].map(([, id = '""']) => JSON.parse(id) as string);
  if (new Set(ids).size < Object.keys(texts).length) return ['Write each entry on a line of its own: run oxfmt'];
  const faults = orderFaults(ids);
  for (const id of Object.keys(texts)) {
    if (!english.has(id)) faults.push(`${id}: the program has no such message, so take it out`);
  }
  for (const [id, text] of english) {
    const translation = texts[id];
    if (!translation) faults.push(`${id}: translate "${text}"`);
    else faults.push(...textFaults(language, text, translation).map((fault) => `${id}: ${fault}`));
  }
  return faults;
}

function parseCatalog(source: string): Readonly<Record<string, string>> | undefined {
  try {
    const texts: unknown = JSON.parse(source);
    const isCatalog =
      typeof texts === 'object' && texts && Object.values(texts).every((text) => typeof text === 'string');
    return isCatalog ? (texts as Record<string, string>) : undefined;
  } catch {
    return undefined;
  }
}

function orderFaults(ids: readonly string[]): string[] {
  const seen = new Set<string>();
  let last = '';
  return ids.flatMap((id) => {
    if (seen.has(id)) return `${id}: it is there twice, so take one out`;
    seen.add(id);
    if (id < last) return `${id}: move it up, entries are sorted by id and it stands after ${last}`;
    last = id;
    return [];
  });
}

function textFaults(language: string, english: string, translation: string): string[] {
  let nodes: MessageFormatElement[];
  try {
    nodes = parse(translation, { captureLocation: false });
  } catch (error) {
    return [`its braces or tags don't match those of "${english}" (${(error as Error).message}; ${QUOTE_HINT})`];
  }
  const theirs = describe(parse(english, { captureLocation: false }));
  const own = describe(nodes);
  const missing = [...theirs.places].filter((place) => !own.places.has(place));
  const unknown = [...own.places].filter((place) => !theirs.places.has(place));
  const wrongSigns = SIGNS.filter((sign) => theirs.text.includes(sign) !== own.text.includes(sign));
  const lostNames = NAMES.filter((name) => theirs.text.includes(name) && !own.text.includes(name));
  return [
    ...missing.map((place) => `add ${place} as in "${english}" (${QUOTE_HINT})`),
    ...unknown.map((place) => `take ${place} out, "${english}" has none`),
    ...own.plurals.flatMap((plural) => pluralFault(language, theirs.plurals, plural) ?? []),
    ...wrongSigns.map((sign) => `${own.text.includes(sign) ? 'take out' : 'add'} "${sign}" as in "${english}"`),
    ...lostNames.map((name) => `keep the name ${name}`),
  ];
}

interface Plural {
  readonly name: string;
  /** The branches, and whether each contains the number. */
  readonly branches: ReadonlyMap<string, boolean>;
}

interface Description {
  /** Placeholders and tags, as written in the message. */
  readonly places: Set<string>;
  readonly plurals: Plural[];
  /** All literal text. */
  text: string;
}

function describe(
  nodes: readonly MessageFormatElement[],
  found: Description = { places: new Set(), plurals: [], text: '' },
): Description {
  for (const node of nodes) {
    if (node.type === TYPE.literal) found.text += node.value;
    else if (node.type === TYPE.tag) {
      found.places.add(`<${node.value}>`);
      describe(node.children, found);
    } else if (node.type === TYPE.select || node.type === TYPE.plural) {
      const branches = Object.entries(node.options);
      const isPlural = node.type === TYPE.plural;
      const keys = branches.map(([key]) => key).sort();
      found.places.add(`{${node.value}, ${isPlural ? 'plural' : `select, ${keys.join(' ')}`}}`);
      if (isPlural) {
        const shown = branches.map(([key, { value }]) => [key, showsNumber(value)] as const);
        found.plurals.push({ name: node.value, branches: new Map(shown) });
      }
      for (const [, { value }] of branches) describe(value, found);
    } else if (node.type !== TYPE.pound) {
      found.places.add(node.type === TYPE.argument ? `{${node.value}}` : `{${node.value}, ${TYPE[node.type]}}`);
    }
  }
  return found;
}

/** Whether it contains the number of this plural, not counting nested ones. */
const showsNumber = (nodes: readonly MessageFormatElement[]): boolean =>
  nodes.some((node) => {
    if (node.type === TYPE.pound) return true;
    if (node.type === TYPE.tag) return showsNumber(node.children);
    return node.type === TYPE.select && Object.values(node.options).some(({ value }) => showsNumber(value));
  });

function pluralFault(language: string, english: readonly Plural[], { name, branches }: Plural): string | undefined {
  const faults = english
    .filter((plural) => plural.name === name)
    .map((plural) => {
      const wanted = branchesIn(language, plural.branches);
      const keys = [...wanted.keys()];
      if (keys.length !== branches.size || !keys.every((key) => branches.has(key))) {
        return `give {${name}, plural} the branches ${keys.join(', ')}, and no other`;
      }
      const wrong = keys.find((key) => wanted.get(key) !== branches.get(key));
      return wrong && `${wanted.get(wrong) ? 'write' : 'take out'} the # in the branch "${wrong}" of {${name}, plural}`;
    });
  return faults.includes(undefined) ? undefined : faults[0];
}

/** The branches that a translation needs, based on those of the English text. */
function branchesIn(language: string, english: Plural['branches']): ReadonlyMap<string, boolean> {
  const exact = [...english].filter(([key]) => key.startsWith('='));
  const shownForMany = english.get('other') === true;
  const forms = english.has('one') ? (PLURAL_FORMS[language] ?? ['one', 'other']) : ['other'];
  // In some languages this form is also used for 21, so it must contain the number.
  const isOneAlone = new Intl.PluralRules(language).select(21) !== 'one';
  const isShown = (form: string) => (form === 'one' && isOneAlone ? english.get('one') === true : shownForMany);
  return new Map([...exact, ...forms.map((form) => [form, isShown(form)] as const)]);
}
