'use no memo';

import { useRef, useState } from 'react';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { ChannelSidebarView } from '#src/shell/ui/panes/channel-sidebar-view.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { ChannelList } from './channel-list.tsx';
import { ColumnPlaces } from './column-places.tsx';
import { CommunityTitle } from './community-title.tsx';
import { SidebarFooter } from './sidebar-footer.tsx';

const CommunityMenu = lazyPart('page', async () => (await import('./community-menu.tsx')).CommunityMenu);
const InviteButton = lazyPart('page', async () => (await import('./invite-button.tsx')).InviteButton);
const ColumnNotices = lazyPart('page', async () => (await import('./column-notices.tsx')).ColumnNotices);

export interface ChannelColumnProps {
  /** Called after navigation, so that the column can close if it covers the page. */
  readonly onSelect: () => void;
}

/** The community's menu, places and channels, and the account at the bottom. */
export function ChannelColumn({ onSelect }: ChannelColumnProps) {
  const columnRef = useRef<HTMLDivElement>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const { can, isDissolved } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  return (
    <ChannelSidebarView
      compactNavigation
      titleIcon={<img src="/logo.svg" alt="" decoding="sync" className="size-7 flex-none ring-1 ring-line" />}
      title={<CommunityTitle isOpen={isMenuOpen} onToggle={() => setMenuOpen(!isMenuOpen)} />}
      channelActions={
        <LaterPart>
          <InviteButton />
        </LaterPart>
      }
      titleExpansion={
        isMenuOpen && (
          <AskedPart onFailure={() => setMenuOpen(false)}>
            <CommunityMenu onClose={() => setMenuOpen(false)} onSelect={onSelect} />
          </AskedPart>
        )
      }
      onAddChannel={can.manageChannels && !isDissolved ? () => openDialog({ kind: 'newChannel' }) : undefined}
      preChannels={<ColumnPlaces onSelect={onSelect} />}
      channelsHeaderExtra={
        <LaterPart>
          <ColumnNotices onSelect={onSelect} />
        </LaterPart>
      }
      footer={<SidebarFooter />}
      scrollRef={columnRef}
      className="swipes:w-auto swipes:flex-1 swipes:border-r-0"
    >
      <ChannelList columnRef={columnRef} onSelect={onSelect} />
    </ChannelSidebarView>
  );
}
