// Serialises what a fold keeps for the next one.
import { parseJsonObject } from '#src/core/shapes.ts';
import type { ControlSnapshotHints } from '#src/community/protocol/types.ts';

/** Marks a bigint. */
const BIG = '$big';

export const writeHints = ({ banned, ...hints }: ControlSnapshotHints): string =>
  JSON.stringify({ ...hints, ...(banned && { banned: [...banned] }) }, (_name, value: unknown) => {
    if (typeof value === 'bigint') return { [BIG]: value.toString() };
    // Dropped, because untrusted data with this key would be parsed as a bigint.
    return typeof value === 'object' && value !== null && BIG in value ? undefined : value;
  });

export function parseHints(text: string): ControlSnapshotHints | undefined {
  const revived = parseJsonObject(text);
  if (!revived) return undefined;
  const hints = reviveBig(revived) as Omit<ControlSnapshotHints, 'banned'> & { readonly banned?: unknown };
  const { banned, ...rest } = hints;
  return { ...rest, ...(Array.isArray(banned) && { banned: new Set(banned) }) };
}

function reviveBig(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(reviveBig);
  const digits = (value as Record<string, unknown>)[BIG];
  if (typeof digits === 'string' && /^\d+$/.test(digits)) return BigInt(digits);
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, reviveBig(member)]));
}
