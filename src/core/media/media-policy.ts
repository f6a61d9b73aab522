// How the addresses of media are loaded: directly, through a proxy, or not at all.
import { isPrivateHost } from '../urls/private-host.ts';
import { proxyCandidatesFor, proxyMediaUrl } from './media-proxies.ts';
import { absoluteMediaUrl, isInlineMediaUrl } from './media-urls.ts';

export interface MediaPolicy {
  /** Empty: no proxy. */
  readonly proxy: string;
  /** All of them, when there are several. */
  readonly proxies?: readonly string[];
  /** Avatars of communities load whoever set them. */
  readonly allCommunityAvatars?: boolean;
}

function policyProxies({ proxy, proxies }: MediaPolicy): readonly string[] {
  if (proxies && proxies.length > 0) return proxies;
  return proxy ? [proxy] : [];
}

/** What to load for one address; nothing when it leads into a private network. */
export function policyMediaUrl(url: string | undefined, { proxy }: MediaPolicy): string | undefined {
  const address = url && !isInlineMediaUrl(url) ? absoluteMediaUrl(url) : undefined;
  if (!address) return url || undefined;
  return isPrivateHost(address) ? undefined : proxyMediaUrl(address, proxy);
}

/** What to try, in this order, for the candidates of one piece of media. */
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
