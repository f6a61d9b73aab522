// Applies edits of the displayed text to the canonical text, which is sent.
import { BECH32_CHAR, MENTION_REFERENCE, decodeMentionPubkey } from './mentions.ts';
import { atomAt, displayToCanonical } from './rich-text-model.ts';
import type { RichTextAtom, RichTextModel } from './types.ts';

export interface TextDiff {
  readonly start: number;
  readonly end: number;
  readonly inserted: string;
}

/** The canonical text after an edit, with the caret's position in it. */
export interface EditedText {
  readonly canonical: string;
  readonly caret: number;
}

export interface EditOptions {
  /** If false, text that looks like a mention is taken as plain text. */
  readonly keepLabels?: boolean;
}

/**
 * The single range in which two texts differ. If several ranges would explain the change, the caret's position decides.
 */
export function diffEdit(before: string, after: string, caret?: number): TextDiff {
  const grown = Math.max(0, after.length - before.length);
  const shorter = Math.min(before.length, after.length);
  const prefixLimit = caret === undefined ? shorter : Math.min(shorter, Math.max(0, caret - grown));
  let start = 0;
  while (start < prefixLimit && before.charCodeAt(start) === after.charCodeAt(start)) start++;
  const suffixLimit = Math.min(shorter - start, caret === undefined ? shorter : after.length - caret);
  let suffix = 0;
  while (
    suffix < suffixLimit &&
    before.charCodeAt(before.length - 1 - suffix) === after.charCodeAt(after.length - 1 - suffix)
  ) {
    suffix++;
  }
  return { start, end: before.length - suffix, inserted: after.slice(start, after.length - suffix) };
}

/**
 * Replaces a range of the displayed text. Atoms that the range touches are replaced as a whole; text can't be inserted
 * into an atom.
 */
export function applyDisplayEdit(
  model: RichTextModel,
  dStart: number,
  dEnd: number,
  inserted: string,
  { keepLabels = true }: EditOptions = {},
): EditedText {
  const cStart = displayToCanonical(model, dStart, dStart === dEnd ? 'end' : 'start');
  const cEnd = displayToCanonical(model, dEnd, 'end');
  const replaced = keepLabels ? model.atoms.filter((atom) => cStart <= atom.cStart && atom.cEnd <= cEnd) : [];
  return spliceCanonical(model, cStart, cEnd, withReferences(model, replaced, inserted));
}

/** The same for text that the browser's undo has restored. An incomplete label of a mention becomes plain text. */
export function applyRestoredText(model: RichTextModel, display: string, caret: number): EditedText {
  const { start, end, inserted } = diffEdit(model.display, display, caret);
  const from = atomAt(model, start)?.dStart ?? start;
  const to = atomAt(model, end)?.dEnd ?? end;
  const restored = model.display.slice(from, start) + inserted + model.display.slice(end, to);
  return applyDisplayEdit(model, from, to, restored);
}

/**
 * Replaces a range of the canonical text. Inserts a space between a reference and directly following letters, which
 * would otherwise become part of it and make it invalid.
 */
export function spliceCanonical(model: RichTextModel, cStart: number, cEnd: number, inserted: string): EditedText {
  const behind = model.canonical.slice(cEnd);
  const followsMention = model.atoms.some((atom) => atom.pubkey && atom.cEnd === cStart);
  const gapBefore = followsMention && startsWithData(inserted) ? ' ' : '';
  const endsWithMention = inserted === '' ? followsMention : endsInMention(inserted);
  const gapBehind = endsWithMention && startsWithData(behind) ? ' ' : '';
  const head = model.canonical.slice(0, cStart) + gapBefore + inserted;
  return { canonical: head + gapBehind + behind, caret: head.length };
}

const startsWithData = (text: string): boolean => BECH32_CHAR.test(text.charAt(0));

function endsInMention(text: string): boolean {
  const last = text.includes('nostr:') ? Array.from(text.matchAll(MENTION_REFERENCE)).at(-1) : undefined;
  if (!last || last.index + last[0].length < text.length) return false;
  return decodeMentionPubkey(last[1] ?? '', last[2] ?? '') !== undefined;
}

/** Autocorrection may rewrite text that contains mentions. Their labels are turned back into references. */
function withReferences(model: RichTextModel, atoms: readonly RichTextAtom[], inserted: string): string {
  let text = '';
  let at = 0;
  for (const { cStart, cEnd, dStart, dEnd } of atoms) {
    const label = model.display.slice(dStart, dEnd);
    const found = inserted.indexOf(label, at);
    if (found < 0) continue;
    text += inserted.slice(at, found) + model.canonical.slice(cStart, cEnd);
    at = found + label.length;
  }
  return text + inserted.slice(at);
}
