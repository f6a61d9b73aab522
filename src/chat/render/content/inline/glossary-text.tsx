import type { ReactNode } from 'react';
import { findDefinitionMatches } from '#src/chat/timeline/fold/definitions/find-definition-matches.ts';
import {
  parseDefinitionTags,
  type CarriedDefinition,
} from '#src/chat/timeline/fold/definitions/parse-definition-tags.ts';
import type { Tags } from '#src/core/nostr/tags.ts';
import { PopoverButton } from '#src/shell/ui/overlays/popover-on-demand.tsx';

/** The maximum number of terms and forms in total. Each is searched in every piece of the message. */
const MAX_WORDS = 100;
/** The maximum per piece of text. */
const MAX_TERMS = 50;
/** Pressing the term shows the full definition. */
const MAX_TIP_CHARS = 200;

export interface GlossaryTextProps {
  readonly text: string;
  /** The message's tags, which contain its definitions. */
  readonly tags: Tags;
  readonly renderPlain: (text: string) => ReactNode;
}

/** A text in which defined terms can be pressed to show their definitions. */
export function GlossaryText({ text, tags, renderPlain }: GlossaryTextProps) {
  const pieces: ReactNode[] = [];
  let at = 0;
  for (const { start, end, definition } of findTerms(text, definitionsOf(tags))) {
    if (start > at) pieces.push(<span key={at}>{renderPlain(text.slice(at, start))}</span>);
    pieces.push(
      <Term key={start} definition={definition}>
        {renderPlain(text.slice(start, end))}
      </Term>,
    );
    at = end;
  }
  if (at === 0) return renderPlain(text);
  return (
    <>
      {pieces}
      {at < text.length && renderPlain(text.slice(at))}
    </>
  );
}

interface TermProps {
  readonly definition: CarriedDefinition;
  readonly children: ReactNode;
}

const Term = ({ definition: { term, meaning }, children }: TermProps) => (
  <PopoverButton
    data-tip={`${term}\n${meaning.length > MAX_TIP_CHARS ? `${meaning.slice(0, MAX_TIP_CHARS)}…` : meaning}`}
    className="inline text-start underline decoration-dotted decoration-1 underline-offset-3 hover:decoration-2"
    card={{
      side: 'top',
      align: 'start',
      'aria-label': term,
      className: 'max-h-60 w-72 overflow-y-auto p-3 text-sm',
      // Keeps the click from reaching the message.
      onClick: (event) => event.stopPropagation(),
      children: (
        <>
          <p dir="auto" className="font-semibold wrap-anywhere">
            {term}
          </p>
          <p dir="auto" className="wrap-anywhere whitespace-pre-line">
            {meaning}
          </p>
        </>
      ),
    }}
  >
    {children}
  </PopoverButton>
);

interface FoundTerm {
  readonly start: number;
  readonly end: number;
  readonly definition: CarriedDefinition;
}

/** Of overlapping terms, the one defined first wins. */
function findTerms(text: string, definitions: readonly CarriedDefinition[]): FoundTerm[] {
  const found: FoundTerm[] = [];
  for (const definition of definitions) {
    if (found.length === MAX_TERMS) break;
    for (const match of findDefinitionMatches(text, definition)) {
      if (found.length === MAX_TERMS) break;
      if (found.every(({ start, end }) => match.end <= start || end <= match.start))
        found.push({ ...match, definition });
    }
  }
  return found.toSorted((one, other) => one.start - other.start);
}

/** Cached, because one message is rendered in many pieces. */
const known = new WeakMap<Tags, readonly CarriedDefinition[]>();

function definitionsOf(tags: Tags): readonly CarriedDefinition[] {
  let definitions = known.get(tags);
  if (definitions) return definitions;
  let words = 0;
  definitions = parseDefinitionTags(tags).filter(({ forms }) => (words += 1 + forms.length) <= MAX_WORDS);
  known.set(tags, definitions);
  return definitions;
}
