'use no memo';

import { PanelLeftClose, PanelLeftOpen, Plus } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { SIDEBAR_COLLAPSED_KEY } from '#src/core/names/storage-keys.ts';
import { useLocalStorage } from '#src/core/use-local-storage.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '../../gestures/use-media-query.ts';
import { cn } from '../cn.ts';
import { IconButton } from '../inputs/icon-button.tsx';
import { OnlyIconsContext } from './only-icons-context.ts';
import { PaneResizeHandle } from './pane-resize-handle.tsx';

const MESSAGES = {
  expand: { id: 'ostrel.expandSidebar', defaultMessage: 'Expand sidebar' },
  collapse: { id: 'ostrel.collapseSidebar', defaultMessage: 'Collapse sidebar' },
  channels: { id: 'channelSidebarView.channels', defaultMessage: 'Channels' },
  addChannel: { id: 'channelSidebarView.addChannel', defaultMessage: 'Add channel' },
};

export interface ChannelSidebarViewProps {
  readonly title: ReactNode;
  /** The sidebar can collapse to its icons. */
  readonly compactNavigation?: boolean;
  readonly subtitle?: ReactNode;
  readonly titleIcon?: ReactNode;
  /** Additional buttons before the one that adds a channel. The header has no room for them. */
  readonly channelActions?: ReactNode;
  /** Content that expands below the header, such as the community's menu. */
  readonly titleExpansion?: ReactNode;
  /** An image behind the header. */
  readonly banner?: ReactNode;
  readonly badge?: ReactNode;
  readonly addChannelLabel?: string;
  readonly onAddChannel?: (() => void) | undefined;
  readonly addChannelOpen?: boolean;
  readonly addChannelDisabled?: boolean;
  readonly preChannels?: ReactNode;
  readonly channelsHeaderExtra?: ReactNode;
  readonly children?: ReactNode;
  readonly footer?: ReactNode;
  readonly className?: string;
  readonly scrollRef?: Ref<HTMLDivElement>;
}

/** The sidebar of a community or group: its name, channels and footer. */
export function ChannelSidebarView(props: ChannelSidebarViewProps) {
  const { compactNavigation = false, banner, children, scrollRef } = props;
  const [isFolded, setFolded] = useLocalStorage(SIDEBAR_COLLAPSED_KEY, false);
  const collapsed = compactNavigation && isFolded;
  const onlyIcons = useIsDesktop() && collapsed;
  return (
    <OnlyIconsContext value={onlyIcons}>
      <aside
        data-ostrel-sidebar={compactNavigation ? '' : undefined}
        data-collapsed={collapsed || undefined}
        className={cn(
          'group/column relative flex w-(--channel-list-w,13.5rem) min-w-0 flex-none flex-col border-r border-chrome-divider bg-chrome sidebar:data-collapsed:w-14',
          props.className,
        )}
      >
        <header
          className={cn(
            'relative flex min-h-[calc(3.5rem+env(safe-area-inset-top))] flex-none items-center gap-1 ps-3 pe-2 pt-[env(safe-area-inset-top)] border-b border-chrome-divider sidebar:min-h-[calc(3rem+env(safe-area-inset-top))] sidebar:touch:min-h-[calc(3.25rem+env(safe-area-inset-top))]',
            'sidebar:group-data-collapsed/column:min-h-[calc(5rem+env(safe-area-inset-top))]',
            Boolean(banner) && 'max-sidebar:items-end max-sidebar:pt-16 max-sidebar:pb-2',
          )}
        >
          {banner && <BannerGround>{banner}</BannerGround>}
          <div className="relative flex min-w-0 flex-1 items-center gap-2.5">
            {props.titleIcon}
            <div className="min-w-0 flex-1 column-wide">
              <div className="truncate text-base font-semibold">{props.title}</div>
              {props.subtitle && <div className="truncate text-xs text-muted-foreground">{props.subtitle}</div>}
              {props.badge}
            </div>
          </div>
          {compactNavigation && <CollapseToggle collapsed={collapsed} onToggle={() => setFolded(!isFolded)} />}
        </header>
        {props.titleExpansion}
        {banner && <div className="hidden h-22 flex-none overflow-hidden sidebar:block">{banner}</div>}
        <div ref={scrollRef} className="min-h-0 flex-1 touch-list overflow-y-auto overscroll-contain px-2 pt-2 pb-2">
          {props.preChannels}
          <ActionsRow {...props} />
          <div className="ostrel-channel-tree" data-expanded="true">
            {props.channelsHeaderExtra}
            {children}
          </div>
        </div>
        {props.footer}
        {!collapsed && <PaneResizeHandle pane="channel" />}
      </aside>
    </OnlyIconsContext>
  );
}

/**
 * The banner behind the header in a narrow window, where the header is taller. It fades behind the status bar and the
 * title.
 */
const BannerGround = ({ children }: { readonly children: ReactNode }) => (
  <div className="absolute inset-0 overflow-hidden sidebar:hidden">
    {children}
    <div className="absolute inset-x-0 top-0 h-[calc(env(safe-area-inset-top)+0.5rem)] bg-linear-to-b from-chrome to-transparent" />
    <div className="absolute inset-x-0 bottom-0 h-2/3 bg-linear-to-t from-chrome from-55% to-transparent" />
  </div>
);

function CollapseToggle({ collapsed, onToggle }: { readonly collapsed: boolean; readonly onToggle: () => void }) {
  const { formatMessage } = useAppIntl();
  const Icon = collapsed ? PanelLeftOpen : PanelLeftClose;
  return (
    <IconButton
      className="ostrel-sidebar-toggle relative max-sidebar:hidden"
      label={formatMessage(collapsed ? MESSAGES.expand : MESSAGES.collapse)}
      onClick={onToggle}
    >
      <Icon />
    </IconButton>
  );
}

function ActionsRow({
  compactNavigation,
  onAddChannel,
  addChannelDisabled,
  addChannelOpen = false,
  addChannelLabel,
  channelActions,
}: ChannelSidebarViewProps) {
  const { formatMessage } = useAppIntl();
  const tip = addChannelOpen ? formatMessage(COMMON_MESSAGES.cancel) : addChannelLabel;
  return (
    <div className="ostrel-channel-actions mt-1 flex min-h-7 items-center gap-2 pl-2">
      {compactNavigation ? (
        <hr className="flex-1 border-line last:me-2" />
      ) : (
        <h2 className="caps flex-1">{formatMessage(MESSAGES.channels)}</h2>
      )}
      {channelActions}
      {(onAddChannel || addChannelDisabled) && (
        <button
          type="button"
          disabled={!onAddChannel}
          aria-expanded={addChannelOpen}
          aria-label={tip ?? formatMessage(MESSAGES.addChannel)}
          data-tip={tip}
          onClick={onAddChannel}
          className="icon-btn size-7 touch:size-11"
        >
          <Plus className={cn('size-4 transition-transform duration-200', addChannelOpen && 'rotate-45')} />
        </button>
      )}
    </div>
  );
}
