'use no memo';

import { useState } from 'react';
import { AskedPart } from '#src/shell/ui/asked-part.tsx';
import { ChannelSidebarView } from '#src/shell/ui/channel-sidebar-view.tsx';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { ChannelList } from './channel-list.tsx';
import { ColumnPlaces } from './column-places.tsx';
import { CommunityTitle } from './community-title.tsx';
import { SidebarFooter } from './sidebar-footer.tsx';

export const CommunityMenu = lazyPart('page', async () => (await import('./community-menu.tsx')).CommunityMenu);

export interface ChannelColumnProps {
  /** Something was chosen: where the column covers the page, it makes way. */
  readonly onSelect: () => void;
}

/** The community with its places and channels, and the account at the foot. */
export function ChannelColumn({ onSelect }: ChannelColumnProps) {
  const [isMenuOpen, setMenuOpen] = useState(false);
  return (
    <ChannelSidebarView
      compactNavigation
      titleIcon={<img src="/logo.svg" alt="" decoding="sync" className="size-9 flex-none ring-1 ring-line" />}
      title={<CommunityTitle isOpen={isMenuOpen} onToggle={() => setMenuOpen(!isMenuOpen)} />}
      titleExpansion={
        isMenuOpen && (
          <AskedPart onFailure={() => setMenuOpen(false)}>
            <CommunityMenu onClose={() => setMenuOpen(false)} />
          </AskedPart>
        )
      }
      preChannels={<ColumnPlaces onSelect={onSelect} />}
      footer={<SidebarFooter />}
      className="max-sidebar:touch:w-auto max-sidebar:touch:flex-1 max-sidebar:touch:border-r-0"
    >
      <ChannelList onSelect={onSelect} />
    </ChannelSidebarView>
  );
}
