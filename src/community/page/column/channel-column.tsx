import { useState } from 'react';
import { ChannelSidebarView } from '#src/shell/ui/channel-sidebar-view.tsx';
import { ChannelList } from './channel-list.tsx';
import { ColumnPlaces } from './column-places.tsx';
import { CommunityMenu, CommunityTitle, useCommunityMenuItems } from './community-menu.tsx';
import { SidebarFooter } from './sidebar-footer.tsx';

export interface ChannelColumnProps {
  /** Something was chosen: where the column covers the page, it makes way. */
  readonly onSelect: () => void;
}

/** The community with its places and channels, and the account at the foot. */
export function ChannelColumn({ onSelect }: ChannelColumnProps) {
  const [isMenuOpen, setMenuOpen] = useState(false);
  const items = useCommunityMenuItems();
  const hasMenu = items.length > 0;
  const isOpen = isMenuOpen && hasMenu;
  return (
    <ChannelSidebarView
      compactNavigation
      titleIcon={<img src="/logo.svg" alt="" className="size-9 flex-none ring-1 ring-line" />}
      title={<CommunityTitle hasMenu={hasMenu} isOpen={isOpen} onToggle={() => setMenuOpen(!isOpen)} />}
      titleExpansion={isOpen && <CommunityMenu items={items} onClose={() => setMenuOpen(false)} />}
      preChannels={<ColumnPlaces onSelect={onSelect} />}
      footer={<SidebarFooter />}
      className="max-sidebar:touch:w-auto max-sidebar:touch:flex-1 max-sidebar:touch:border-r-0"
    >
      <ChannelList onSelect={onSelect} />
    </ChannelSidebarView>
  );
}
