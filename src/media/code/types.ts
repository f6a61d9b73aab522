/** A part of highlighted code. Comments and similar nodes are left out, because the highlighter never creates them. */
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
