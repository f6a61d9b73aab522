import { useQuery } from '@tanstack/react-query';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import type { Nip05 } from '#src/core/profiles/nip05.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';

const nip05ResolveKey = (address = '') => ['nip05-resolve', address] as const;

const STALE_MS = 3_600_000;
const KEPT_MS = 7_200_000;
const TIMEOUT_MS = 10_000;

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

async function resolveNip05({ name, domain }: Nip05, signal: AbortSignal): Promise<Pubkey | null> {
  const url = `https://${domain}/.well-known/nostr.json?name=${encodeURIComponent(name)}`;
  if (isPrivateHost(url)) return null;
  // The standard forbids redirects: the domain itself has to vouch.
  const response = await fetch(url, {
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    redirect: 'error',
    credentials: 'omit',
  });
  if (!response.ok) throw new Error(`${domain} answered ${response.status}`);
  const { names } = ((await response.json()) ?? {}) as { readonly names?: Readonly<Record<string, unknown>> };
  const pubkey = names && Object.hasOwn(names, name) ? names[name] : undefined;
  return (typeof pubkey === 'string' && parsePubkey(pubkey)) || null;
}
