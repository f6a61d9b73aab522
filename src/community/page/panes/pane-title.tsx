import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { ChatHeaderTitle, type ChatHeaderTitleProps } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { PANE_HEADINGS } from './pane-headings.ts';

export interface PaneTitleProps extends Pick<
  ChatHeaderTitleProps,
  'avatar' | 'context' | 'contextLabel' | 'onContextClick'
> {
  readonly pane: TavrinePane;
}

/** The page header for a pane. */
export function PaneTitle({ pane, ...place }: PaneTitleProps) {
  const { formatMessage } = useAppIntl();
  const { icon: Icon, ...heading } = PANE_HEADINGS[pane];
  const title = formatMessage(heading);
  usePageTitle(title);
  return <ChatHeaderTitle {...place} glyph={(size) => <Icon aria-hidden className={size} />} title={title} />;
}
