import type { Pubkey } from '#src/core/contracts/ids.ts';

export interface EmojiAtom {
  readonly shortcode: string;
  readonly url: string;
}

/** A person or a custom emoji: one thing to whoever edits, a long reference in what is sent. */
export type RichTextAtom = {
  /** Where it stands in the canonical text. */
  readonly cStart: number;
  readonly cEnd: number;
  /** Where it stands in the text that is shown. */
  readonly dStart: number;
  readonly dEnd: number;
} & (
  | { readonly pubkey: Pubkey; readonly emoji?: undefined }
  | { readonly emoji: EmojiAtom; readonly pubkey?: undefined }
);

/**
 * One text in two forms: the canonical one is stored and sent, the display one stands in the text area. Positions in
 * the first are called `c…`, in the second `d…`.
 */
export interface RichTextModel {
  readonly canonical: string;
  readonly display: string;
  /** In the order of the text; they never overlap. */
  readonly atoms: readonly RichTextAtom[];
}

/** A range of the display text and what takes its place. */
export interface Edit {
  readonly start: number;
  readonly end: number;
  readonly replacement: string;
}

export type LabelOf = (pubkey: Pubkey) => string;
export type EmojiUrlOf = (shortcode: string) => string | undefined;
