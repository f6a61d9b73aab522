import { Radio } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { AccountArea } from '#src/shell/ui/panes/account-area.tsx';
import { ChannelSidebarView } from '#src/shell/ui/panes/channel-sidebar-view.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { CallBarSlot } from '#src/chat/timeline/room/stage-slots.tsx';
import { meshRadio } from './mesh-radio.ts';
import { NearbyPeers, useNearbyLabel } from './nearby-peers.tsx';
import { MeshRow } from './peer-row.tsx';
import { TURN_ON } from './texts.ts';
import type { MeshRoom } from './types.ts';
import type { MeshTransportValue } from './use-mesh-transport.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'meshPage.title', defaultMessage: 'Mesh' },
  nearbyMesh: { id: 'meshPage.nearbyMesh', defaultMessage: 'nearby mesh' },
  turnOff: { id: 'meshPage.turnOff', defaultMessage: 'Turn off mesh chat' },
});

export interface MeshSidebarProps extends Pick<MeshTransportValue, 'mesh' | 'setEnabled'> {
  readonly room: MeshRoom | undefined;
  readonly onOpen: (room: MeshRoom) => void;
}

/** The conversations with people in range. */
export function MeshSidebar({ mesh, onOpen, room, setEnabled }: MeshSidebarProps) {
  const { formatMessage } = useAppIntl();
  const { available, enabled, error, peers } = mesh;
  const label = useNearbyLabel(peers);
  return (
    <ChannelSidebarView
      title={
        <h1 ref={room ? undefined : takeLostFocus} tabIndex={-1} className="ps-1">
          {formatMessage(MESSAGES.title)}
        </h1>
      }
      addChannelDisabled
      footer={
        <footer className="border-t border-chrome-divider px-2 pt-1.5 pb-[calc(0.5rem+env(safe-area-inset-bottom))]">
          {available && (
            <Button size="small" className="mb-1.5 w-full" onClick={() => setEnabled(!enabled)}>
              {formatMessage(enabled ? MESSAGES.turnOff : TURN_ON)}
            </Button>
          )}
          <CallBarSlot />
          <AccountArea />
        </footer>
      }
      className="swipes:w-auto swipes:flex-1 swipes:border-r-0"
    >
      <MeshRow isCurrent={room?.kind === 'nearby'} onClick={() => onOpen({ kind: 'nearby' })}>
        <Radio aria-hidden className="size-4" />
        <span className="min-w-0 flex-1 truncate">{formatMessage(MESSAGES.nearbyMesh)}</span>
        {peers.length > 0 && <span className="num text-xs">{peers.length}</span>}
      </MeshRow>
      {enabled && error && (
        <ErrorLine className="px-2 py-1">
          {error}{' '}
          <button type="button" className="underline" onClick={() => void meshRadio.start()}>
            {formatMessage(COMMON_MESSAGES.retry)}
          </button>
        </ErrorLine>
      )}
      <h2 className="caps px-2 pt-4 pb-1">{label}</h2>
      <NearbyPeers
        mesh={mesh}
        openPeerID={room?.kind === 'peer' ? room.peerID : undefined}
        onOpen={({ peerID }) => onOpen({ kind: 'peer', peerID })}
      />
    </ChannelSidebarView>
  );
}
