import { Bluetooth, HatGlasses, Radio, Users } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { ChatHeaderBack } from '#src/chat/timeline/panels/header/chat-header-back.tsx';
import { ChatHeaderIconButton } from '#src/chat/timeline/panels/header/chat-header-icon-button.tsx';
import { ChatHeaderTitle } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { PeerAvatar, PeerName } from '#src/chat/timeline/message/row/peer-identity.tsx';
import { ChatHeaderActions, ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import type { MeshPeer } from './fold-mesh-messages.ts';
import { meshIdentity } from './mesh-identity.ts';
import { useNearbyLabel } from './nearby-peers.tsx';
import type { MeshTransportValue } from './use-mesh-transport.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'meshPage.title', defaultMessage: 'Mesh' },
  nearbyMesh: { id: 'meshPage.nearbyMesh', defaultMessage: 'nearby mesh' },
  back: { id: 'meshPage.backToMesh', defaultMessage: 'Back to mesh' },
  hideNearby: { id: 'meshPage.hideNearby', defaultMessage: 'Hide nearby' },
  showNearby: { id: 'meshPage.showNearby', defaultMessage: 'Show nearby' },
  incognitoOn: { id: 'meshPage.incognitoOnLabel', defaultMessage: 'Incognito on, showing an anonymous name' },
  incognitoOff: { id: 'meshPage.incognitoOffLabel', defaultMessage: 'Incognito off, showing your name' },
  incognitoOnHint: { id: 'meshPage.incognitoOnHint', defaultMessage: 'Incognito on · tap to show your name' },
  incognitoOffHint: { id: 'meshPage.incognitoOffHint', defaultMessage: 'Incognito off · tap to go anonymous' },
});

export interface MeshHeaderProps extends Pick<MeshTransportValue, 'mesh' | 'setIncognito'> {
  /** Undefined for the public conversation. */
  readonly peer: MeshPeer | undefined;
  readonly hasMembersOpen: boolean;
  readonly onToggleMembers: () => void;
  readonly onBack: () => void;
}

export function MeshHeader(props: MeshHeaderProps) {
  const { hasMembersOpen, mesh, onBack, onToggleMembers, peer, setIncognito } = props;
  const { incognito, peers, started } = mesh;
  const { formatMessage } = useAppIntl();
  const swipes = useSwipeRailLayout();
  const nearby = useNearbyLabel(peers);
  const identity = peer && meshIdentity(peer.peerID, peer.nickname);
  const glyph = (size: string) =>
    identity ? (
      <PeerAvatar identity={identity} className={cn(size, 'text-[0.5rem] sidebar:text-2xs')} />
    ) : (
      <Radio aria-hidden className={size} />
    );
  return (
    <ChatHeaderBar>
      {swipes && <ChatHeaderBack label={formatMessage(MESSAGES.back)} onClick={onBack} />}
      <ChatHeaderTitle
        glyph={glyph}
        title={identity ? <PeerName identity={identity} /> : formatMessage(MESSAGES.nearbyMesh)}
        avatar={peer && <Radio aria-hidden className="size-5 text-muted-foreground" />}
        context={formatMessage(MESSAGES.title)}
      />
      <ChatHeaderActions>
        {!peer && (
          <ChatHeaderIconButton
            icon={Users}
            label={formatMessage(hasMembersOpen ? MESSAGES.hideNearby : MESSAGES.showNearby)}
            tooltip={hasMembersOpen ? formatMessage(MESSAGES.hideNearby) : nearby}
            pressed={hasMembersOpen}
            onClick={onToggleMembers}
          />
        )}
        <ChatHeaderIconButton
          icon={HatGlasses}
          label={formatMessage(incognito ? MESSAGES.incognitoOn : MESSAGES.incognitoOff)}
          tooltip={formatMessage(incognito ? MESSAGES.incognitoOnHint : MESSAGES.incognitoOffHint)}
          pressed={incognito}
          onClick={() => setIncognito(!incognito)}
        />
        <Bluetooth aria-hidden className={cn('mx-2 size-4', started ? 'text-success' : 'text-muted-foreground')} />
      </ChatHeaderActions>
    </ChatHeaderBar>
  );
}
