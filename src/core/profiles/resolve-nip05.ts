import { parsePubkey, type Pubkey } from '../contracts/ids.ts';
import { isPrivateHost } from '../urls/private-host.ts';
import type { Nip05 } from './nip05.ts';

const TIMEOUT_MS = 10_000;

/** The account that the address's domain names; null if there is none. Rejects when the domain doesn't answer. */
export async function resolveNip05({ name, domain }: Nip05, signal?: AbortSignal): Promise<Pubkey | null> {
  const url = `https://${domain}/.well-known/nostr.json?name=${encodeURIComponent(name)}`;
  if (isPrivateHost(url)) return null;
  // NIP-05 forbids redirects: the domain itself has to vouch.
  const response = await fetch(url, {
    signal: AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]),
    redirect: 'error',
    credentials: 'omit',
  });
  if (!response.ok) throw new Error(`${domain} answered ${response.status}`);
  const { names } = ((await response.json()) ?? {}) as { readonly names?: Readonly<Record<string, unknown>> };
  const pubkey = names && Object.hasOwn(names, name) ? names[name] : undefined;
  return (typeof pubkey === 'string' && parsePubkey(pubkey)) || null;
}
