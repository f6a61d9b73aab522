import type { ImetaInfo } from '#src/core/profiles/imeta.ts';
import type { MathBudget } from './markdown/math.ts';
import type { MessageToken } from './types.ts';

/** State shared by all steps of parsing one message. */
export interface Tokenization {
  readonly stripTracking: boolean;
  /** By URL as written in the tag. */
  readonly imeta: ReadonlyMap<string, ImetaInfo>;
  /** By normalised URL. */
  readonly declaredTypes: ReadonlyMap<string, string>;
  readonly mathBudget: MathBudget;
  /** The number of blocks, links and other pieces that may still be parsed. Below zero, the rest remains text. */
  readonly budget: { pieces: number };
  /** Maps each invite's URL to whether it already has a card. Invites within a sentence get one below the message. */
  readonly invites: Map<string, boolean>;
}

/** The context of a piece. Text from `textStart` on hasn't been assigned to a token yet. */
export interface Surroundings {
  readonly text: string;
  readonly textStart: number;
  readonly lineGoesOn: boolean;
}

/** A token and the range of text that it replaces. */
export interface Reading {
  readonly token: MessageToken;
  readonly start: number;
  readonly end: number;
}
