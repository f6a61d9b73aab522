// How much proof of work events carry. Doing the work is `proof-of-work.ts`.
import { getBuildConfig } from '#src/core/config/build-config.ts';

const MAX_DIFFICULTY_BITS = 32;

let override: number | undefined;

/** What the account has chosen, else what the deployment sets. */
export const getPowDifficulty = (): number => override ?? getBuildPowDifficulty();

export const getBuildPowDifficulty = (): number => parsePowDifficulty(getBuildConfig('POW_DIFFICULTY')) ?? 0;

/** Nothing, or what is no difficulty, leaves the choice to the deployment. */
export function setPowDifficultyOverride(value: unknown): void {
  override = parsePowDifficulty(value);
}

/** Leading zero bits, from a number or its text. */
export function parsePowDifficulty(value: unknown): number | undefined {
  const bits = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  if (typeof bits !== 'number' || !Number.isInteger(bits) || bits < 0) return undefined;
  return Math.min(bits, MAX_DIFFICULTY_BITS);
}
