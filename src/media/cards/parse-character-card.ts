import { dropped, number, object, openObject, type Shape, text, valueOf, where, WRONG } from '#src/core/shapes.ts';

/** A character for role play. The field names are those of the file format. */
export interface CharacterCard {
  readonly spec: 'v1' | 'v2' | 'v3';
  readonly name: string;
  readonly description?: string;
  readonly personality?: string;
  readonly scenario?: string;
  readonly first_mes?: string;
  readonly mes_example?: string;
  readonly creator_notes?: string;
  readonly system_prompt?: string;
  readonly post_history_instructions?: string;
  readonly creator?: string;
  readonly character_version?: string;
  readonly alternate_greetings: readonly string[];
  readonly tags: readonly string[];
  readonly character_book?: CharacterBook;
}

export interface CharacterBook {
  readonly name?: string;
  readonly description?: string;
  readonly entries: readonly CharacterBookEntry[];
}

export interface CharacterBookEntry {
  readonly keys: readonly string[];
  readonly content: string;
  readonly name?: string;
  readonly enabled: boolean;
  readonly insertion_order?: number;
}

/** Leaves out items with another shape. */
const listOfGood =
  <Value>(item: Shape<Value>): Shape<Value[]> =>
  (input) =>
    Array.isArray(input) ? input.map(item).filter((value): value is Value => value !== WRONG) : WRONG;

const textOrNothing = dropped(text);
const texts: Shape<string[]> = (input) => valueOf(listOfGood(text), input) ?? [];

const bookShape = object({
  name: textOrNothing,
  description: textOrNothing,
  entries: listOfGood(
    object({
      keys: texts,
      content: text,
      name: textOrNothing,
      comment: textOrNothing,
      enabled: (input): boolean => input !== false,
      insertion_order: dropped(number),
    }),
  ),
});

const cardShape = object({
  name: where(text, (name) => name.trim() !== ''),
  description: textOrNothing,
  personality: textOrNothing,
  scenario: textOrNothing,
  first_mes: textOrNothing,
  mes_example: textOrNothing,
  creator_notes: textOrNothing,
  system_prompt: textOrNothing,
  post_history_instructions: textOrNothing,
  creator: textOrNothing,
  character_version: textOrNothing,
  alternate_greetings: texts,
  tags: texts,
  character_book: (input) => parseCharacterBook(input),
});

/** Newer cards name their version, and have their fields in `data`. */
const wrapperShape = object({
  spec: where(text, (spec) => spec === 'chara_card_v2' || spec === 'chara_card_v3'),
  data: openObject({}),
});

/** Undefined if it isn't a card, or has no name. */
export function parseCharacterCardJson(input: unknown): CharacterCard | undefined {
  const wrapper = valueOf(wrapperShape, input);
  const card = valueOf(cardShape, wrapper ? wrapper.data : input);
  if (!card) return undefined;
  const named = { ...card, name: card.name.trim() };
  if (wrapper) return { spec: wrapper.spec === 'chara_card_v2' ? 'v2' : 'v3', ...named };
  // A name isn't enough, because many other objects have one.
  const describes = [card.description, card.personality, card.scenario, card.first_mes, card.mes_example];
  return describes.some((field) => field !== undefined) ? { spec: 'v1', ...named } : undefined;
}

function parseCharacterBook(input: unknown): CharacterBook | undefined {
  const book = valueOf(bookShape, input);
  return (
    book && {
      ...book,
      entries: book.entries.map(({ comment, ...entry }) => ({ ...entry, name: entry.name ?? comment })),
    }
  );
}
