// Hosts from which images may load regardless of who posted them. A host run by a stranger would learn who views the
// image.
import { COMMON_MEDIA_HOSTS } from '#src/core/config/deployment.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { urlHostname } from '#src/core/media/media-urls.ts';
import { isConfiguredLocalHost } from '#src/core/urls/private-host.ts';

export const TRUSTED_MEDIA_HOSTS: readonly string[] = COMMON_MEDIA_HOSTS;

/** `serverUrls`: the account's media servers. `userHosts`: hosts entered by the user. */
export const trustedMediaHostSet = (serverUrls: readonly string[], userHosts: readonly string[]): ReadonlySet<string> =>
  new Set([
    ...TRUSTED_MEDIA_HOSTS,
    ...serverUrls.flatMap((url) => urlHostname(url) ?? []),
    ...userHosts.flatMap((host) => normalizeMediaHost(host) ?? []),
  ]);

/** `undefined` if the text isn't a host. */
export function normalizeMediaHost(text: string): string | undefined {
  const trimmed = text.trim().toLowerCase();
  const host = urlHostname(/^[a-z][a-z\d+.-]*:\/\//.test(trimmed) ? trimmed : `https://${trimmed}`);
  return host?.includes('.') ? host : undefined;
}

/** Includes subdomains of trusted hosts. */
export function isTrustedMediaUrl(url: string, hosts: ReadonlySet<string>): boolean {
  if (!/^https:\/\//i.test(url) && !isConfiguredLocalHost(url)) return false;
  const labels = urlHostname(url)?.split('.') ?? [];
  return labels.some((_, index) => hosts.has(labels.slice(index).join('.')));
}

export const isUntrustedMediaHost = (
  author: Pubkey,
  url: string,
  { self, proxied }: { readonly self: Pubkey | undefined; readonly proxied: boolean },
  hosts: ReadonlySet<string>,
): boolean => author !== self && !proxied && !isTrustedMediaUrl(url, hosts);
