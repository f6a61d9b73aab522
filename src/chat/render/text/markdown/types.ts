import type { ColumnAlign } from '../types.ts';

export type MarkdownBlock =
  | ParagraphBlock
  | { readonly type: 'subtext'; readonly text: string }
  | { readonly type: 'code'; readonly code: string; readonly lang?: string }
  | { readonly type: 'math'; readonly latex: string; readonly raw: string }
  | { readonly type: 'quote'; readonly blocks: readonly MarkdownBlock[] }
  | { readonly type: 'heading'; readonly level: number; readonly text: string }
  | ListBlock
  | TableBlock
  | { readonly type: 'rule' };

/** Can contain several lines, including blank ones. */
export interface ParagraphBlock {
  readonly type: 'text';
  readonly text: string;
}

export interface ListBlock {
  readonly type: 'list';
  readonly ordered: boolean;
  readonly start: number;
  readonly items: readonly string[];
  /** Nested lists by the index of their parent item. */
  readonly children?: readonly (ListBlock | undefined)[];
}

export interface TableBlock {
  readonly type: 'table';
  readonly align: readonly ColumnAlign[];
  readonly header: readonly string[];
  /** Each row has as many cells as the header. */
  readonly rows: readonly (readonly string[])[];
}
