// The account's media settings.
import { useSetting } from '../config/use-setting.ts';
import { policyMediaUrl, type MediaPolicy } from './media-policy.ts';
import { parseMediaProxyList } from './media-proxies.ts';
import { withDefaultBlossomServers } from './media-servers.ts';

/** Every media server that may have a file, the account's own first. */
export function useBlossomServers(): string[] {
  return withDefaultBlossomServers(useSetting('blossomServerMetadata'));
}

export function useMediaProxyList(): string[] {
  return parseMediaProxyList(useSetting('mediaProxies').join('\n'));
}

/** For images that are loaded from a single URL: through the first proxy. */
export function useMediaPolicy(): MediaPolicy {
  const [proxy = ''] = useMediaProxyList();
  return { proxy };
}

export function useCommunityMediaPolicy(): MediaPolicy {
  const communityMediaAutoload = useSetting('communityMediaAutoload');
  const [proxy = ''] = useMediaProxyList();
  return communityMediaAutoload === 'always' ? { proxy, allCommunityAvatars: true } : { proxy };
}

/** For media that is tried at several URLs: through every proxy. */
export function useMediaProxyPolicy(): MediaPolicy {
  const proxies = useMediaProxyList();
  const [proxy = ''] = proxies;
  return proxies.length > 1 ? { proxy, proxies } : { proxy };
}

export const useProxiedMediaUrl = (url: string | undefined): string | undefined =>
  policyMediaUrl(url, useMediaPolicy());
