import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import type { PlaceHolds } from '#src/chat/render/cards/place-cards.ts';
import { plainName } from '../model/plain-name.ts';

/**
 * What a server in a message's link says about itself. It is only contacted if the reader's settings allow it, because
 * it would learn who reads the message.
 */
export function useInvitedServer(relay: RelayUrl, { isPictureHeld, isRelayHeld }: PlaceHolds, picture?: string) {
  const isAsked = !isRelayHeld(relay) && !isPrivateHost(relay);
  const { data: info, isLoading } = useRelayInfo(isAsked ? relay : undefined);
  const icon = sanitizeMediaUrl(picture) ?? sanitizeMediaUrl(info?.icon);
  return {
    name: plainName(info?.name ?? '') || undefined,
    icon: useProxiedMediaUrl(icon && !isPictureHeld(icon) ? icon : undefined),
    isLoading,
  };
}
