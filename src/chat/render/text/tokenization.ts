import type { ImetaInfo } from '#src/core/profiles/imeta.ts';
import type { MathBudget } from './markdown/math.ts';
import type { MessageToken } from './types.ts';

/** What the passes over one message share. */
export interface Tokenization {
  readonly stripTracking: boolean;
  /** By the address as the tag writes it. */
  readonly imeta: ReadonlyMap<string, ImetaInfo>;
  /** By the address in its normal form. */
  readonly declaredTypes: ReadonlyMap<string, string>;
  readonly mathBudget: MathBudget;
  /** Blocks, links and other pieces that may still be found; below zero nobody asks for more. */
  readonly budget: { pieces: number };
  /** Invites by their address, and whether they have their card; those in a sentence get one below the message. */
  readonly invites: Map<string, boolean>;
}

/** Where a piece was found. Text from `textStart` on belongs to no token yet. */
export interface Surroundings {
  readonly text: string;
  readonly textStart: number;
  readonly lineGoesOn: boolean;
}

/** A token and the stretch of text that it takes the place of. */
export interface Reading {
  readonly token: MessageToken;
  readonly start: number;
  readonly end: number;
}
