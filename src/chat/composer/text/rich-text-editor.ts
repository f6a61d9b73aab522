import type { ChangeEvent, KeyboardEvent, RefObject } from 'react';
import { lazyModule } from '#src/core/waves.ts';
import { formatShortcut } from './format/format-shortcuts.ts';
import type { FormatKind, SelectedText, TextRange } from './format/types.ts';
import {
  applyDisplayEdit,
  applyRestoredText,
  diffEdit,
  spliceCanonical,
  type EditedText,
  type TextDiff,
} from './model/apply-edit.ts';
import { buildRichTextModel, canonicalToDisplay, displayToCanonical } from './model/rich-text-model.ts';
import type { Edit, EmojiUrlOf, LabelOf, RichTextAtom, RichTextModel } from './model/types.ts';
import { createUndoMemory } from './model/undo-memory.ts';

/** The operations of the composer and its suggestion lists on the text. Positions refer to the displayed text. */
export interface RichTextHandle {
  /** Places the caret after the new text. */
  readonly replaceRange: (dStart: number, dEnd: number, text: string) => void;
  readonly insertAtSelection: (text: string) => void;
  readonly format: (kind: FormatKind) => void;
  /** The canonical text with the selection in it. */
  readonly selectedText: () => SelectedText;
  /** Whether the "@" at this position belongs to a mention, instead of being typed. */
  readonly isMentionStart: (dPosition: number) => boolean;
  /** Copies references instead of their labels. Returns false to leave copying to the browser. */
  readonly copySelection: (data: DataTransfer) => boolean;
}

export interface EditorSettings {
  readonly labelOf: LabelOf;
  readonly emojiUrlOf: EmojiUrlOf | undefined;
  readonly completeEdit: ((display: string, caret: number, previous: string) => Edit | null) | undefined;
  readonly onValueChange: (canonical: string) => void;
  /** While an input method is composing, the text area keeps this text, regardless of the canonical one. */
  readonly onHold: (model: RichTextModel | undefined) => void;
}

export interface RichTextEditor {
  readonly handle: RichTextHandle;
  /** Called after each render. */
  readonly configure: (settings: EditorSettings) => void;
  /** Updates the text area to show the model. Called after each render. */
  readonly show: (model: RichTextModel) => void;
  readonly onChange: (event: ChangeEvent<HTMLTextAreaElement>) => void;
  readonly onCompositionStart: () => void;
  readonly onCompositionEnd: () => void;
  /** Returns true if the key was a formatting shortcut and has been handled. */
  readonly handleKeyDown: (event: KeyboardEvent<HTMLTextAreaElement>) => boolean;
}

type Formats = typeof import('./format/toggle-format.ts');

/** Once loaded, commands run synchronously, so that no typing or undo can come in between. */
let formats: Formats | undefined;
const loadFormats = lazyModule('page', async () => (formats = await import('./format/toggle-format.ts')));

const EMPTY: RichTextModel = { canonical: '', display: '', atoms: [] };
/** Pasted and dropped text is taken literally, even if it looks like the label of a mention. */
const LITERAL_INPUTS = new Set(['insertFromPaste', 'insertFromDrop']);

/**
 * Synchronises a text area with the canonical text. Its own changes use the browser's editing commands, because setting
 * the value of a text area clears the undo history.
 */
export function createRichTextEditor(textareaRef: RefObject<HTMLTextAreaElement | null>): RichTextEditor {
  const memory = createUndoMemory();
  let settings: EditorSettings | undefined;
  /** The model that the text area currently shows. */
  let shown = EMPTY;
  /** The model that was shown when an input method started composing. */
  let composedFrom: RichTextModel | undefined;
  let isChanging = false;

  const build = (canonical: string): RichTextModel =>
    buildRichTextModel(canonical, settings?.labelOf ?? (() => ''), settings?.emojiUrlOf);

  const adopt = (model: RichTextModel): void => {
    shown = model;
    memory.note(model);
    settings?.onValueChange(model.canonical);
  };

  const change = (next: RichTextModel, cSelection: TextRange): void => {
    const field = textareaRef.current;
    // Text that an input method has composed so far is kept.
    if (composedFrom) endComposition();
    if (field && field.value !== next.display) {
      isChanging = true;
      writeAsCommand(field, next.display);
      isChanging = false;
    }
    if (next.canonical !== shown.canonical || next.display !== shown.display) adopt(next);
    if (field) select(field, next, cSelection);
  };

  const takeTyped = (field: HTMLTextAreaElement, inputType: string, isComposing: boolean): void => {
    const before = composedFrom ?? shown;
    const typed = diffEdit(before.display, field.value, field.selectionEnd);
    const keepLabels = !LITERAL_INPUTS.has(inputType);
    const edited = applyDisplayEdit(before, typed.start, typed.end, typed.inserted, { keepLabels });
    if (isComposing && (typed.inserted || !cutsAtom(before, typed))) {
      const held = { ...edited, display: field.value, atoms: atomsBeside(before, typed, edited) };
      settings?.onHold(held);
      adopt(held);
      return;
    }
    if (composedFrom) endComposition();
    const model = build(edited.canonical);
    if (model.display === field.value) memory.note(model);
    else memory.notePassing(field.value);
    const completion = settings?.completeEdit?.(model.display, canonicalToDisplay(model, edited.caret), shown.display);
    const { canonical, caret } = completion
      ? applyDisplayEdit(model, completion.start, completion.end, completion.replacement)
      : edited;
    const next = completion ? build(canonical) : model;
    if (next.display === field.value) adopt(next);
    else change(next, { start: caret, end: caret });
  };

  const takeUndone = (field: HTMLTextAreaElement, command: 'undo' | 'redo'): void => {
    if (memory.isPassing(field.value) && document.execCommand(command)) return;
    const restored = () => applyRestoredText(shown, field.value, field.selectionEnd).canonical;
    const next = build(memory.canonicalOf(field.value) ?? restored());
    if (field.value !== next.display) field.value = next.display;
    adopt(next);
  };

  const endComposition = (): void => {
    composedFrom = undefined;
    settings?.onHold(undefined);
  };

  const selection = (): TextRange => {
    const { selectionStart, selectionEnd } = textareaRef.current ?? {};
    return {
      start: displayToCanonical(shown, selectionStart ?? shown.display.length, 'start'),
      end: displayToCanonical(shown, selectionEnd ?? shown.display.length, 'end'),
    };
  };

  const handle: RichTextHandle = {
    replaceRange: (dStart, dEnd, text) => {
      const { canonical, caret } = applyDisplayEdit(shown, dStart, dEnd, text);
      change(build(canonical), { start: caret, end: caret });
    },
    insertAtSelection: (text) => {
      const { selectionStart = shown.display.length, selectionEnd = selectionStart } = textareaRef.current ?? {};
      handle.replaceRange(selectionStart, selectionEnd, text);
    },
    format: (kind) => {
      const apply = ({ toggleFormat }: Formats) => {
        const { start, end } = selection();
        const formatted = toggleFormat(shown.canonical, start, end, kind);
        const { start: from, end: to, inserted } = diffEdit(shown.canonical, formatted.text);
        const { canonical, caret } = spliceCanonical(shown, from, to, inserted);
        const gap = caret - from - inserted.length;
        change(build(canonical), { start: formatted.start + gap, end: formatted.end + gap });
      };
      if (formats) apply(formats);
      else loadFormats().then(apply, () => {}); // The text can be sent without the format.
    },
    selectedText: () => ({ text: shown.canonical, ...selection() }),
    isMentionStart: (dPosition) => shown.atoms.some(({ pubkey, dStart }) => pubkey && dStart === dPosition),
    copySelection: (data) => {
      const { selectionStart = 0, selectionEnd = 0 } = textareaRef.current ?? {};
      const hasAtom = shown.atoms.some(({ dStart, dEnd }) => dStart < selectionEnd && selectionStart < dEnd);
      if (selectionStart === selectionEnd || !hasAtom) return false;
      const { start, end } = selection();
      data.setData('text/plain', shown.canonical.slice(start, end));
      return true;
    },
  };

  return {
    handle,
    configure: (next) => {
      settings = next;
    },
    show: (model) => {
      const field = textareaRef.current;
      if (model.canonical !== shown.canonical) {
        memory.clear();
        composedFrom = undefined;
      }
      if (field && field.value !== model.display) {
        const onlyLabelsChanged = model.canonical === shown.canonical && field.value === shown.display;
        const kept = onlyLabelsChanged && document.activeElement === field ? selection() : undefined;
        field.value = model.display;
        if (kept) select(field, model, kept);
      }
      shown = model;
      memory.note(model);
    },
    onChange: ({ currentTarget: field, nativeEvent }) => {
      if (isChanging) return;
      const { inputType, isComposing } = nativeEvent as InputEvent;
      if (inputType === 'historyUndo') takeUndone(field, 'undo');
      else if (inputType === 'historyRedo') takeUndone(field, 'redo');
      else takeTyped(field, inputType, isComposing);
    },
    onCompositionStart: () => {
      composedFrom = shown;
      settings?.onHold(shown);
    },
    onCompositionEnd: () => {
      if (textareaRef.current && composedFrom) takeTyped(textareaRef.current, '', false);
    },
    handleKeyDown: (event) => {
      const kind = formatShortcut(event);
      if (!kind) return false;
      event.preventDefault();
      handle.format(kind);
      return true;
    },
  };
}

/**
 * Replaces the difference as a step that the browser can undo, or sets the value if the browser doesn't support the
 * command.
 */
function writeAsCommand(field: HTMLTextAreaElement, text: string): void {
  const { start, end, inserted } = diffEdit(field.value, text);
  if (document.activeElement !== field) field.focus();
  field.setSelectionRange(start, end);
  try {
    document.execCommand(inserted ? 'insertText' : 'delete', false, inserted);
  } catch {
    // The value is set below instead.
  }
  if (field.value !== text) field.value = text;
}

function select(field: HTMLTextAreaElement, model: RichTextModel, { start, end }: TextRange): void {
  if (document.activeElement !== field) field.focus();
  field.setSelectionRange(canonicalToDisplay(model, start, 'start'), canonicalToDisplay(model, end, 'end'));
}

/** Whether an edit removes only a part of an atom. */
const cutsAtom = ({ atoms }: RichTextModel, { start, end }: TextDiff): boolean =>
  atoms.some(({ dStart, dEnd }) => dStart < end && start < dEnd && (dStart < start || end < dEnd));

/** The atoms that an edit doesn't touch, at their new positions. */
function atomsBeside(before: RichTextModel, { start, end, inserted }: TextDiff, after: EditedText): RichTextAtom[] {
  const dShift = inserted.length - (end - start);
  const cShift = after.canonical.length - before.canonical.length;
  return before.atoms.flatMap((atom) => {
    if (atom.dEnd <= start) return [atom];
    if (atom.dStart < end) return [];
    const { cStart, cEnd, dStart, dEnd } = atom;
    return [{ ...atom, cStart: cStart + cShift, cEnd: cEnd + cShift, dStart: dStart + dShift, dEnd: dEnd + dShift }];
  });
}
