import { MessageCircleDashed } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { mentionAs } from '#src/shell/ui/people/mention-listeners.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { PASSING_CHAT } from '#src/chat/composer/draft/composer-drafts.ts';
import { ConversationColumn } from '#src/chat/conversation/conversation-column.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { MeshPeer } from './fold-mesh-messages.ts';
import { formatMeshMention, meshIdentity } from './mesh-identity.ts';
import { MeshHeader } from './mesh-header.tsx';
import { MeshMembersPanel } from './mesh-members-panel.tsx';
import { MeshMessageRow } from './mesh-message-row.tsx';
import { meshRadio } from './mesh-radio.ts';
import type { MeshRoom } from './types.ts';
import type { MeshTransportValue } from './use-mesh-transport.ts';

const MESSAGES = messageDescriptorMap({
  noneNearby: { id: 'meshPage.emptyBroadcast.title', defaultMessage: 'No messages nearby yet' },
  noneNearbyText: {
    id: 'meshPage.emptyBroadcast.description',
    defaultMessage: 'Messages appear when another OSTREL or bitchat device is in range.',
  },
  noneWithPeer: { id: 'meshPage.emptyDm.title', defaultMessage: 'No mesh DMs yet' },
  noneWithPeerText: {
    id: 'meshPage.emptyDm.description',
    defaultMessage: 'Messages to {name} use bitchat Noise XX encryption.',
  },
  starting: { id: 'meshPage.composer.starting', defaultMessage: 'Starting mesh…' },
  toEverybody: { id: 'meshPage.composer.broadcast', defaultMessage: 'Message nearby devices…' },
  toPeer: { id: 'meshPage.composer.dm', defaultMessage: 'Message {name}…' },
  refusal: { id: 'meshPage.commandUnavailable', defaultMessage: 'Command unavailable' },
});

const COMMANDS = {
  names: new Set(['me', 'shrug', 'tableflip', 'unflip', 'slap', 'mention']),
  refusal: MESSAGES.refusal,
};
const NOTHING: readonly TimelineMessage[] = [];
/** People nearby have no public keys, by which the text box would look up profiles. */
const NOBODY: readonly string[] = [];

export interface MeshChatProps extends Pick<MeshTransportValue, 'mesh' | 'setIncognito' | 'transport'> {
  /** Undefined for the public conversation. */
  readonly peer: MeshPeer | undefined;
  readonly onOpen: (room: MeshRoom | undefined) => void;
}

/** The public conversation with everyone in range, or a private one. */
export function MeshChat({ mesh, onOpen, peer, setIncognito, transport }: MeshChatProps) {
  const { formatMessage } = useAppIntl();
  const [hasMembersOpen, setMembersOpen] = useState(false);
  const { directMessages, myNickname, myPeerID, peers, started } = mesh;
  const identityOf = (peerID: string) =>
    peerID === myPeerID
      ? meshIdentity(peerID, myNickname, true)
      : meshIdentity(peerID, peers.find((each) => each.peerID === peerID)?.nickname);
  const actionsFor = (peerID: string) => ({
    peerID,
    isSelf: peerID === myPeerID,
    ...(peerID !== peer?.peerID && { onMessage: () => onOpen({ kind: 'peer', peerID }) }),
    onMention: () => void mentionAs(formatMeshMention(identityOf(peerID))),
  });
  const openPeer = ({ peerID }: MeshPeer) => onOpen({ kind: 'peer', peerID });
  return (
    <div className="relative flex min-h-0 flex-1 overflow-clip">
      <ConversationColumn
        id={peer ? `mesh ${peer.peerID}` : 'mesh'}
        // No link leads here, and the phone's share sheet must not remember who was nearby.
        room={undefined}
        transport={peer ? { ...transport, messages: directMessages.get(peer.peerID) ?? NOTHING } : transport}
        messageExtras={({ pubkey }) => ({ identityOverride: identityOf(pubkey) })}
        renderMessage={(message, continuation) => (
          <MeshMessageRow
            message={message}
            continuation={continuation}
            identity={identityOf(message.pubkey)}
            myPeerID={myPeerID}
            actions={actionsFor(message.pubkey)}
          />
        )}
        header={
          <MeshHeader
            {...{ hasMembersOpen, mesh, peer, setIncognito }}
            onToggleMembers={() => setMembersOpen(!hasMembersOpen)}
            onBack={() => onOpen(undefined)}
          />
        }
        emptyState={
          <EmptyState icon={<MessageCircleDashed />}>
            <span className="block font-semibold text-foreground">
              {formatMessage(peer ? MESSAGES.noneWithPeer : MESSAGES.noneNearby)}
            </span>
            {peer
              ? formatMessage(MESSAGES.noneWithPeerText, { name: peer.nickname })
              : formatMessage(MESSAGES.noneNearbyText)}
          </EmptyState>
        }
        insteadOfComposer={
          !started && (
            <p role="status" className="composer-box flex h-11 items-center px-3 text-muted-foreground touch:h-13">
              {formatMessage(MESSAGES.starting)}
            </p>
          )
        }
        writing={{
          groupId: `${PASSING_CHAT}mesh`,
          canAnswer: false,
          commands: COMMANDS,
          mentionPubkeys: NOBODY,
          mentionPeers: peers.map(({ nickname, peerID }) => {
            const identity = meshIdentity(peerID, nickname);
            return { id: peerID, identity, mention: formatMeshMention(identity) };
          }),
          placeholder: peer
            ? formatMessage(MESSAGES.toPeer, { name: peer.nickname })
            : formatMessage(MESSAGES.toEverybody),
          send: (text) => (peer ? meshRadio.sendPrivate(peer, text) : meshRadio.send(text)),
        }}
      />
      {!peer && (
        <MeshMembersPanel
          mesh={mesh}
          isOpen={hasMembersOpen}
          onClose={() => setMembersOpen(false)}
          onOpenPeer={openPeer}
        />
      )}
    </div>
  );
}
