export interface Formula {
  readonly latex: string;
  /** On a line of its own. */
  readonly display: boolean;
}
