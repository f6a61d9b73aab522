/** A stretch of highlighted code. Comments and the like, which the highlighter never makes, are not drawn. */
export type HighlightNode =
  | { readonly type: 'text'; readonly value: string }
  | {
      readonly type: 'element';
      readonly properties: { readonly className?: unknown };
      readonly children: readonly HighlightNode[];
    };

export interface HighlightQuestion {
  readonly language: string;
  readonly code: string;
}
