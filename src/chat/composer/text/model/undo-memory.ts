import type { RichTextModel } from './types.ts';

/** The total for all remembered texts: enough for hundreds of steps in a message, or a few in a long document. */
const MAX_CHARS = 1_000_000;

/**
 * The browser's undo restores only the displayed text. This maps displayed texts to the canonical ones, and marks
 * intermediate texts that were shown only until their references were corrected.
 */
export interface UndoMemory {
  readonly note: (model: RichTextModel) => void;
  readonly notePassing: (display: string) => void;
  readonly isPassing: (display: string) => boolean;
  readonly canonicalOf: (display: string) => string | undefined;
  readonly clear: () => void;
}

export function createUndoMemory(): UndoMemory {
  /** Maps displayed to canonical texts; intermediate texts map to `undefined`. */
  const texts = new Map<string, string | undefined>();
  let chars = 0;

  const forget = (display: string): void => {
    const canonical = texts.get(display);
    if (texts.delete(display)) chars -= display.length + (canonical?.length ?? 0);
  };
  const remember = (display: string, canonical: string | undefined): void => {
    forget(display);
    texts.set(display, canonical);
    chars += display.length + (canonical?.length ?? 0);
    for (const oldest of texts.keys()) {
      if (chars <= MAX_CHARS || oldest === display) return;
      forget(oldest);
    }
  };

  return {
    note: ({ atoms, display, canonical }) => (atoms.length > 0 ? remember(display, canonical) : forget(display)),
    notePassing: (display) => remember(display, undefined),
    isPassing: (display) => texts.has(display) && texts.get(display) === undefined,
    canonicalOf: (display) => texts.get(display),
    clear: () => {
      texts.clear();
      chars = 0;
    },
  };
}
