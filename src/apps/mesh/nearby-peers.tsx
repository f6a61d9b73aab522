import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { MeshPeer } from './fold-mesh-messages.ts';
import type { MeshState } from './mesh-radio.ts';
import { MeshPeerRow } from './peer-row.tsx';

const MESSAGES = messageDescriptorMap({
  nearby: { id: 'meshPage.nearby', defaultMessage: 'Nearby' },
  nearbyCount: { id: 'meshPage.nearbyCount', defaultMessage: 'Nearby · {count}' },
  noDevices: {
    id: 'meshPage.noDevices',
    defaultMessage: 'No nearby devices yet. OSTREL or bitchat devices in Bluetooth range appear here.',
  },
  starting: { id: 'meshPage.starting', defaultMessage: 'Starting Bluetooth mesh…' },
  off: { id: 'meshPage.offHint', defaultMessage: 'Mesh chat is off. Turn it on to find nearby devices.' },
  androidOnly: { id: 'meshPage.androidOnly', defaultMessage: 'Mesh chat runs on the OSTREL Android app.' },
});

/** "Nearby", with the number of people. */
export function useNearbyLabel({ length: count }: readonly MeshPeer[]): string {
  const { formatMessage } = useAppIntl();
  return count > 0 ? formatMessage(MESSAGES.nearbyCount, { count }) : formatMessage(MESSAGES.nearby);
}

export interface NearbyPeersProps {
  readonly mesh: MeshState;
  /** The peer of the open conversation. */
  readonly openPeerID?: string | undefined;
  readonly onOpen: (peer: MeshPeer) => void;
}

/** The people in range, or the reason why there are none. */
export function NearbyPeers({ mesh, onOpen, openPeerID }: NearbyPeersProps) {
  const { formatMessage } = useAppIntl();
  const { peers } = mesh;
  if (peers.length === 0) {
    return <p className="px-2 py-1 text-sm text-muted-foreground">{formatMessage(hintFor(mesh))}</p>;
  }
  return (
    <ul>
      {peers.map((peer) => (
        <li key={peer.peerID}>
          <MeshPeerRow peer={peer} isCurrent={peer.peerID === openPeerID} onOpen={onOpen} />
        </li>
      ))}
    </ul>
  );
}

function hintFor({ available, enabled, started }: MeshState) {
  if (!available) return MESSAGES.androidOnly;
  if (!enabled) return MESSAGES.off;
  return started ? MESSAGES.noDevices : MESSAGES.starting;
}
