import type { Pubkey } from '#src/core/contracts/ids.ts';

export interface EmojiAtom {
  readonly shortcode: string;
  readonly url: string;
}

/** A mention or custom emoji: a single unit when editing, a long reference in the canonical text. */
export type RichTextAtom = {
  /** The range in the canonical text. */
  readonly cStart: number;
  readonly cEnd: number;
  /** The range in the displayed text. */
  readonly dStart: number;
  readonly dEnd: number;
} & (
  | { readonly pubkey: Pubkey; readonly emoji?: undefined }
  | { readonly emoji: EmojiAtom; readonly pubkey?: undefined }
);

/**
 * One text in two forms: `canonical` is stored and sent, `display` is shown in the text area. Positions in the former
 * are named `c…`, in the latter `d…`.
 */
export interface RichTextModel {
  readonly canonical: string;
  readonly display: string;
  /** In text order, without overlaps. */
  readonly atoms: readonly RichTextAtom[];
}

/** A range of the displayed text and its replacement. */
export interface Edit {
  readonly start: number;
  readonly end: number;
  readonly replacement: string;
}

export type LabelOf = (pubkey: Pubkey) => string;
export type EmojiUrlOf = (shortcode: string) => string | undefined;
