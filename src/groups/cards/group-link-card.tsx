import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RouteCardProps } from '#src/chat/render/cards/place-cards.ts';
import { LinkCard } from '#src/dm/ui/link-card.tsx';
import { useKnownGroup } from './use-known-group.ts';

/** The card of a link to a page of the app. Groups are shown with the name from their relay. */
export function GroupLinkCard(props: RouteCardProps) {
  const { route } = props;
  if (route.kind !== 'nip29' || !route.groupId) return <LinkCard {...props} />;
  return <NamedGroupCard {...props} relay={route.relayUrl} groupId={route.groupId} />;
}

interface NamedGroupCardProps extends RouteCardProps {
  readonly relay: RelayUrl;
  readonly groupId: string;
}

const NamedGroupCard = ({ groupId, relay, ...props }: NamedGroupCardProps) => (
  <LinkCard {...props} groupName={useKnownGroup(relay, groupId)?.name} />
);
