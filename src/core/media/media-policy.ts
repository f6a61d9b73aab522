// How media URLs are loaded: directly, through a proxy, or not at all.
import { isPrivateHost } from '../urls/private-host.ts';
import { proxyCandidatesFor, proxyMediaUrl } from './media-proxies.ts';
import { absoluteMediaUrl, isInlineMediaUrl } from './media-urls.ts';

export interface MediaPolicy {
  /** Empty: no proxy. */
  readonly proxy: string;
  /** All proxies, when there are several. */
  readonly proxies?: readonly string[];
  /** Load community avatars, whoever set them. */
  readonly allCommunityAvatars?: boolean;
}

function policyProxies({ proxy, proxies }: MediaPolicy): readonly string[] {
  if (proxies && proxies.length > 0) return proxies;
  return proxy ? [proxy] : [];
}

/** The URL to load for a piece of media; undefined when it leads into a private network. */
export function policyMediaUrl(url: string | undefined, { proxy }: MediaPolicy): string | undefined {
  const address = url && !isInlineMediaUrl(url) ? absoluteMediaUrl(url) : undefined;
  if (!address) return url || undefined;
  return isPrivateHost(address) ? undefined : proxyMediaUrl(address, proxy);
}

/** The URLs to try, in order, for the candidates of one piece of media. */
export function mediaSourcesFor(urls: readonly string[], policy: MediaPolicy): { readonly sources: string[] } {
  const proxies = policyProxies(policy);
  const sources = urls.flatMap((url) => {
    const address = isInlineMediaUrl(url) ? undefined : absoluteMediaUrl(url);
    if (!address) return [url];
    if (isPrivateHost(address)) return [];
    return proxies.length > 0 ? proxyCandidatesFor(address, proxies) : [address];
  });
  return { sources: [...new Set(sources.filter(Boolean))] };
}
