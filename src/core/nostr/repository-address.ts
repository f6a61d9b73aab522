import { type Pubkey, parsePubkey, type RelayUrl } from '../contracts/ids.ts';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import { GIT_REPOSITORY_KIND } from './git-kinds.ts';
import { parseAddressCoordinate } from './nip19.ts';

/** The address of a git repository's announcement (NIP-34). */
export interface RepositoryAddress {
  readonly kind: typeof GIT_REPOSITORY_KIND;
  readonly owner: Pubkey;
  readonly identifier: string;
  /** The address as text; equal for equal repositories. */
  readonly coordinate: string;
}

export function parseRepositoryAddress(coordinate: string | undefined): RepositoryAddress | undefined {
  const { kind, pubkey, identifier } = parseAddressCoordinate(coordinate) ?? {};
  const owner = parsePubkey(pubkey);
  if (kind !== GIT_REPOSITORY_KIND || !owner || !identifier) return undefined;
  return { kind, owner, identifier, coordinate: `${kind}:${owner}:${identifier}` };
}

/** Only hints with a ws or wss scheme count; bare hosts are ignored. */
export const normalizeRelayHints = (hints: readonly string[]): RelayUrl[] => [
  ...new Set(hints.flatMap((hint) => (/^\s*wss?:\/\//i.test(hint) ? (normalizeRelayUrl(hint) ?? []) : []))),
];
