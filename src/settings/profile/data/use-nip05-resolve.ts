import { useQuery } from '@tanstack/react-query';
import type { Nip05 } from '#src/core/profiles/nip05.ts';
import { resolveNip05 } from '#src/core/profiles/resolve-nip05.ts';

const nip05ResolveKey = (address = '') => ['nip05-resolve', address] as const;

const STALE_MS = 3_600_000;
const KEPT_MS = 7_200_000;

/** The public key for a NIP-05 address; null if its domain doesn't know the name. */
export function useNip05Resolve(address: Nip05 | undefined) {
  return useQuery({
    queryKey: nip05ResolveKey(address?.address),
    queryFn: ({ signal }) => (address ? resolveNip05(address, signal) : null),
    enabled: address !== undefined,
    staleTime: STALE_MS,
    gcTime: KEPT_MS,
    retry: 1,
  });
}
