/** What a person can do to a passage; in the text it is nothing but marker characters. */
export type FormatKind = 'bold' | 'italic' | 'underline' | 'strike' | 'code' | 'spoiler' | 'quote';

export interface TextRange {
  readonly start: number;
  readonly end: number;
}

/** A text and the selection in it. */
export interface SelectedText extends TextRange {
  readonly text: string;
}
