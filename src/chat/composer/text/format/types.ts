/** The formats that the composer offers. In the text they are only marker characters. */
export type FormatKind = 'bold' | 'italic' | 'underline' | 'strike' | 'code' | 'spoiler' | 'quote';

export interface TextRange {
  readonly start: number;
  readonly end: number;
}

/** A text with its selection. */
export interface SelectedText extends TextRange {
  readonly text: string;
}
