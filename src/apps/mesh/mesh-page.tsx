import { Radio, RadioTower } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { hasMeshRadio } from '#src/core/native/bluetooth-mesh.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { RoomMain } from '#src/chat/timeline/room/room-main.tsx';
import { MeshChat } from './mesh-chat.tsx';
import { MeshSidebar } from './mesh-sidebar.tsx';
import { TURN_ON } from './texts.ts';
import type { MeshRoom } from './types.ts';
import { useMeshTransport, type MeshTransportValue } from './use-mesh-transport.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'meshPage.title', defaultMessage: 'Mesh' },
  select: {
    id: 'meshPage.selectHint',
    defaultMessage: 'Open #nearby mesh, or pick a participant to start a DM',
  },
  starting: { id: 'meshPage.starting', defaultMessage: 'Starting Bluetooth mesh…' },
  unavailable: { id: 'meshPage.unavailable.title', defaultMessage: "Mesh chat isn't available here" },
  unavailableText: {
    id: 'meshPage.unavailable.description',
    defaultMessage:
      'Nearby Bluetooth chat runs on the OSTREL Android app, which talks to other devices directly over Bluetooth.',
  },
  off: { id: 'meshPage.disabled.title', defaultMessage: 'Mesh chat is off' },
  offText: {
    id: 'meshPage.disabled.description',
    defaultMessage:
      'Chat with nearby OSTREL and bitchat devices over Bluetooth, without the internet. Turning it on asks for Bluetooth permission and keeps a background connection (with a persistent notification) while active.',
  },
});

/** The page for chatting with people in Bluetooth range. */
export function MeshPage() {
  const { formatMessage } = useAppIntl();
  const { mesh, setEnabled, setIncognito, transport } = useMeshTransport();
  const [room, setRoom] = useState<MeshRoom>();
  const peer = room?.kind === 'peer' ? mesh.peers.find(({ peerID }) => peerID === room.peerID) : undefined;
  // Someone who has left can't receive messages.
  if (room?.kind === 'peer' && !peer) setRoom(undefined);
  usePageTitle(formatMessage(MESSAGES.title));
  useUncoverPage(true);
  return (
    <RoomMain
      scope={undefined}
      reveal={{
        open: !room,
        onReveal: () => setRoom(undefined),
        onClose: () => setRoom({ kind: 'nearby' }),
        underlay: (
          <>
            <RailSlot />
            <MeshSidebar {...{ mesh, room, setEnabled }} onOpen={setRoom} />
          </>
        ),
      }}
    >
      {room && mesh.available && mesh.enabled ? (
        <MeshChat {...{ mesh, peer, setIncognito, transport }} onOpen={setRoom} />
      ) : (
        <NothingOpen {...{ mesh, setEnabled }} />
      )}
    </RoomMain>
  );
}

function NothingOpen({ mesh, setEnabled }: Pick<MeshTransportValue, 'mesh' | 'setEnabled'>) {
  const { formatMessage } = useAppIntl();
  const { available, enabled, probing, started } = mesh;
  if (probing && hasMeshRadio()) return <Spinner className="m-auto size-6" />;
  if (!available) {
    return (
      <Notice title={formatMessage(MESSAGES.unavailable)} icon={<RadioTower />}>
        {formatMessage(MESSAGES.unavailableText)}
      </Notice>
    );
  }
  if (!enabled) {
    return (
      <Notice
        title={formatMessage(MESSAGES.off)}
        icon={<RadioTower />}
        action={
          <Button variant="primary" onClick={() => setEnabled(true)}>
            {formatMessage(TURN_ON)}
          </Button>
        }
      >
        {formatMessage(MESSAGES.offText)}
      </Notice>
    );
  }
  return (
    <EmptyState icon={started ? <Radio /> : <Spinner />}>
      {formatMessage(started ? MESSAGES.select : MESSAGES.starting)}
    </EmptyState>
  );
}

interface NoticeProps {
  readonly icon: ReactNode;
  readonly title: string;
  readonly children: string;
  readonly action?: ReactNode;
}

const Notice = ({ action, children, icon, title }: NoticeProps) => (
  <EmptyState icon={icon} action={action}>
    <span className="mb-1 block font-semibold text-foreground">{title}</span>
    {children}
  </EmptyState>
);
