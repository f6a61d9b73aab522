import { X } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PaneResizeHandle } from '#src/shell/ui/panes/pane-resize-handle.tsx';
import type { MeshPeer } from './fold-mesh-messages.ts';
import type { MeshState } from './mesh-radio.ts';
import { NearbyPeers, useNearbyLabel } from './nearby-peers.tsx';

const CLOSE = messageDescriptor({ id: 'meshPage.closeNearby', defaultMessage: 'Close nearby' });

export interface MeshMembersPanelProps {
  readonly mesh: MeshState;
  readonly isOpen: boolean;
  readonly onClose: () => void;
  readonly onOpenPeer: (peer: MeshPeer) => void;
}

/** The people in range, next to the conversation, or over it if there is no room. */
export function MeshMembersPanel({ isOpen, mesh, onClose, onOpenPeer }: MeshMembersPanelProps) {
  const { formatMessage } = useAppIntl();
  const isDesktop = useIsDesktop();
  const label = useNearbyLabel(mesh.peers);
  useAndroidBack(
    () => {
      onClose();
      return true;
    },
    isOpen && !isDesktop,
    'overlay',
  );
  return (
    <aside
      aria-label={label}
      inert={!isOpen}
      className={cn(
        'flex flex-col border-s border-line bg-background duration-200',
        isDesktop
          ? 'relative w-(--member-list-w,16.5rem) flex-none transition-[margin]'
          : 'absolute inset-y-0 inset-e-0 z-10 w-72 max-w-full shadow-2xl transition-[translate,visibility]',
        !isOpen && (isDesktop ? 'invisible -me-(--member-list-w,16.5rem)' : 'invisible translate-x-full'),
      )}
    >
      {isDesktop && isOpen && <PaneResizeHandle pane="member" />}
      <div className="flex h-12 flex-none items-center border-b border-chrome-divider ps-3 pe-1 touch:h-13">
        <h2 className="flex-1 font-semibold">{label}</h2>
        <IconButton label={formatMessage(CLOSE)} onClick={onClose} className="touch:size-11">
          <X />
        </IconButton>
      </div>
      <div className="min-h-0 flex-1 touch-list overflow-y-auto px-1 pb-3">
        <NearbyPeers
          mesh={mesh}
          onOpen={(peer) => {
            if (!isDesktop) onClose();
            onOpenPeer(peer);
          }}
        />
      </div>
    </aside>
  );
}
