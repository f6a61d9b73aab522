import type { ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { PeerAvatar, PeerName } from '#src/chat/timeline/message/row/peer-identity.tsx';
import type { MeshPeer } from './fold-mesh-messages.ts';
import { meshIdentity } from './mesh-identity.ts';

interface MeshRowProps {
  readonly isCurrent?: boolean;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

/** The row of a conversation, or of a person nearby. */
export const MeshRow = ({ children, isCurrent = false, onClick }: MeshRowProps) => (
  <button
    type="button"
    aria-current={isCurrent ? 'page' : undefined}
    onClick={onClick}
    className={cn(
      'cut-sm flex h-8 w-full items-center gap-2 px-2 text-start transition-colors duration-120 touch:h-11 touch:text-base',
      isCurrent
        ? 'bg-primary/16 font-semibold text-foreground'
        : 'text-muted-foreground hover:bg-wash hover:text-foreground',
    )}
  >
    {children}
  </button>
);

interface MeshPeerRowProps extends Omit<MeshRowProps, 'children' | 'onClick'> {
  readonly peer: MeshPeer;
  readonly onOpen: (peer: MeshPeer) => void;
}

export function MeshPeerRow({ onOpen, peer, ...row }: MeshPeerRowProps) {
  const identity = meshIdentity(peer.peerID, peer.nickname);
  return (
    <MeshRow {...row} onClick={() => onOpen(peer)}>
      <PeerAvatar identity={identity} className="size-6 text-xs touch:size-7" />
      <PeerName identity={identity} className="min-w-0 truncate" />
    </MeshRow>
  );
}
