import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RouteCardProps } from '#src/chat/render/cards/place-cards.ts';
import { LinkCard } from '#src/dm/ui/link-card.tsx';
import { useKnownGroup } from './use-known-group.ts';

/** The card of a link to a page of the app. Groups are shown with the name and picture from their relay. */
export function GroupLinkCard(props: RouteCardProps) {
  const { route } = props;
  if (route.kind !== 'nip29' || !route.groupId) return <LinkCard {...props} />;
  return <NamedGroupCard {...props} relay={route.relayUrl} groupId={route.groupId} />;
}

interface NamedGroupCardProps extends RouteCardProps {
  readonly relay: RelayUrl;
  readonly groupId: string;
}

function NamedGroupCard({ groupId, relay, ...props }: NamedGroupCardProps) {
  const group = useKnownGroup(relay, groupId);
  const icon = useProxiedMediaUrl(sanitizeMediaUrl(group?.picture));
  return <LinkCard {...props} groupName={group?.name} groupIcon={icon} />;
}
