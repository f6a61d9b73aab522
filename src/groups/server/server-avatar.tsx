import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { serverNameOf } from '../model/plain-name.ts';

/** The server's own name, or its address. */
export const useServerName = (relayUrl: string): string => serverNameOf(useRelayInfo(relayUrl).data, relayUrl);

export interface ServerAvatarProps {
  readonly relayUrl: string;
  readonly className?: string;
}

/** The image of a server, or its first letter. */
export function ServerAvatar({ className, relayUrl }: ServerAvatarProps) {
  const [initial = '·'] = Array.from(useServerName(relayUrl).toUpperCase());
  const icon = useProxiedMediaUrl(sanitizeMediaUrl(useRelayInfo(relayUrl).data?.icon));
  return (
    <Avatar className={cn('rounded-md!', className)}>
      <AvatarImage src={icon} />
      <AvatarFallback>{initial}</AvatarFallback>
    </Avatar>
  );
}
