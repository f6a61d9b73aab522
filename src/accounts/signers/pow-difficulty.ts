// Determines how much proof of work events get. The work is done in `proof-of-work.ts`.
import { getBuildConfig } from '#src/core/config/build-config.ts';

const MAX_DIFFICULTY_BITS = 32;

let override: number | undefined;

/** The account's setting, or else the deployment's. */
export const getPowDifficulty = (): number => override ?? getBuildPowDifficulty();

export const getBuildPowDifficulty = (): number => parsePowDifficulty(getBuildConfig('POW_DIFFICULTY')) ?? 0;

/** An invalid or missing value restores the deployment's setting. */
export function setPowDifficultyOverride(value: unknown): void {
  override = parsePowDifficulty(value);
}

/** Leading zero bits, given as a number or a string. */
export function parsePowDifficulty(value: unknown): number | undefined {
  const bits = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  if (typeof bits !== 'number' || !Number.isInteger(bits) || bits < 0) return undefined;
  return Math.min(bits, MAX_DIFFICULTY_BITS);
}
