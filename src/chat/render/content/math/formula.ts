export interface Formula {
  readonly latex: string;
  /** The formula has its own line. */
  readonly display: boolean;
}
