import { useQuery } from '@tanstack/react-query';
import type { Nip05 } from '#src/core/profiles/nip05.ts';
import { resolveNip05 } from '#src/core/profiles/resolve-nip05.ts';

const nip05ResolveKey = (address = '') => ['nip05-resolve', address] as const;

const STALE_MS = 3_600_000;
const KEPT_MS = 7_200_000;

/** Whom the domain of a NIP-05 address names; null when that is nobody. */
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
