import {
  ArrowUp,
  ChevronRight,
  ChevronsDownUp,
  ChevronsUpDown,
  CornerDownRight,
  Highlighter,
  Link,
  MessagesSquare,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '#src/shell/ui/menus/context-menu.tsx';
import type { Band, BandLane, BandPlace } from './assign-dialog-bands.ts';
import { dialogColor } from './dialog-colors.ts';

const MESSAGES = messageDescriptorMap({
  label: {
    id: 'dialogs.bandLabel',
    defaultMessage: 'Dialog: {title}, {count, plural, one {# message} other {# messages}}',
  },
  collapse: { id: 'dialogs.bandCollapse', defaultMessage: 'Collapse' },
  expand: { id: 'dialogs.bandExpand', defaultMessage: 'Expand' },
  plain: { id: 'dialogs.bandPlain', defaultMessage: "Don't highlight" },
  highlight: { id: 'dialogs.bandHighlight', defaultMessage: 'Highlight' },
  above: { id: 'dialogs.bandAbove', defaultMessage: 'Starts earlier' },
});

export type BandAction = 'open' | 'collapse' | 'plain' | 'copyLink' | 'loadOlder';

interface BandProps {
  readonly isCollapsed: boolean;
  readonly isPlain: boolean;
  readonly onAction: (action: BandAction, dialogId: string) => void;
}

export interface DialogBandProps extends BandProps {
  readonly place: BandPlace;
  readonly messageId: string;
  readonly children: ReactNode;
}

/** A message in front of its segment of the dialog's band. */
export function DialogBand({ children, messageId, place, ...props }: DialogBandProps) {
  const { band, lanes } = place;
  const { isCollapsed, isPlain } = props;
  const route = parseRoutePath(useLocation().pathname);
  // A message that was opened through a link is always shown.
  const isShown = !isCollapsed || (route?.kind === 'tavrine' && route.messageId === messageId);
  if (!band) {
    return (
      <div className="relative">
        <Lanes lanes={lanes} />
        {children}
      </div>
    );
  }
  const hasHeader = band.header !== 'none';
  if (!isShown && !hasHeader) return null;
  const { color } = band;
  return (
    <div
      className={cn(
        // Makes the gap above a message part of the band, which would otherwise be interrupted.
        'relative mx-1 flow-root border-s-3 border-transparent',
        hasHeader && 'mt-2',
        CORNERS[isCollapsed ? 'single' : band.position],
      )}
      style={
        isPlain
          ? undefined
          : {
              background: dialogColor(color, 'var(--dialog-band)'),
              borderColor: dialogColor(color, '0.6'),
            }
      }
    >
      <Lanes lanes={lanes} />
      {hasHeader && <BandHeader band={band} {...props} />}
      {isShown && (
        // The band is narrower than the message and would clip its focus ring, so it shows the ring itself.
        <div className="overflow-x-clip -outline-offset-2 outline-(--focus) has-[.message-row:focus-visible]:outline-2 [&_.message-row]:outline-none">
          <div className={cn('-ms-1.75 -me-1', hasHeader && '-mt-2')}>{children}</div>
        </div>
      )}
    </div>
  );
}

const CORNERS = { start: 'rounded-t-lg', middle: '', end: 'rounded-b-lg pb-1.5', single: 'rounded-lg pb-1.5' } as const;

interface BandHeaderProps extends BandProps {
  readonly band: Band;
}

function BandHeader({ band, isCollapsed, isPlain, onAction }: BandHeaderProps) {
  const { formatMessage, locale } = useAppIntl();
  const { color, count, dialogId, header, startsAbove, title } = band;
  const isFull = header === 'full';
  const Icon = isFull ? MessagesSquare : CornerDownRight;
  const act = (action: BandAction) => () => onAction(action, dialogId);
  const folding = formatMessage(isCollapsed ? MESSAGES.expand : MESSAGES.collapse);
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>
        <div className="flex items-center gap-1 ps-3 pe-1 text-sm">
          <button
            type="button"
            title={title}
            aria-label={formatMessage(MESSAGES.label, { title, count })}
            onClick={act('open')}
            className="group/band flex min-w-0 flex-1 items-center gap-1.5 py-1.5 text-start touch:min-h-11"
          >
            <Icon aria-hidden className="size-4 flex-none" style={{ color: dialogColor(color) }} />
            <span
              className={cn('truncate group-hover/band:underline', isFull ? 'font-semibold' : 'text-muted-foreground')}
            >
              {title}
            </span>
            {isFull && (
              <>
                <span className="num flex-none text-muted-foreground">· {count.toLocaleString(locale)}</span>
                <ChevronRight aria-hidden className="size-3.5 flex-none text-muted-foreground rtl:rotate-180" />
              </>
            )}
          </button>
          {startsAbove && (
            <IconButton label={formatMessage(MESSAGES.above)} onClick={act('loadOlder')}>
              <ArrowUp />
            </IconButton>
          )}
          {(isFull || isCollapsed) && (
            <IconButton
              label={folding}
              aria-expanded={!isCollapsed}
              className="not-hover:bg-transparent!"
              onClick={act('collapse')}
            >
              {isCollapsed ? <ChevronsUpDown /> : <ChevronsDownUp />}
            </IconButton>
          )}
        </div>
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuItem onSelect={act('collapse')}>
          {isCollapsed ? <ChevronsUpDown aria-hidden /> : <ChevronsDownUp aria-hidden />}
          {folding}
        </ContextMenuItem>
        <ContextMenuItem onSelect={act('plain')}>
          <Highlighter aria-hidden />
          {formatMessage(isPlain ? MESSAGES.highlight : MESSAGES.plain)}
        </ContextMenuItem>
        <ContextMenuItem onSelect={act('copyLink')}>
          <Link aria-hidden />
          {formatMessage(COMMON_MESSAGES.copyLink)}
        </ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  );
}

const LANE_PX = 4;

/** Lines beside the message for the dialogs that continue past it. Hidden on narrow screens. */
function Lanes({ lanes }: { readonly lanes: readonly BandLane[] }) {
  if (lanes.length === 0) return null;
  return (
    <span aria-hidden className="pointer-events-none absolute inset-y-0 start-0 hidden md:block">
      {lanes.map(({ color, mark }, index) => (
        <span
          key={index}
          className="absolute inset-y-0 w-[3px]"
          style={{ insetInlineStart: -(lanes.length - index) * LANE_PX, background: LANES[mark](color) }}
        />
      ))}
    </span>
  );
}

const LANES = {
  part: (color: number) => dialogColor(color, '0.6'),
  between: (color: number) =>
    `repeating-linear-gradient(to bottom, ${dialogColor(color, '0.45')} 0 3px, transparent 3px 7px)`,
  outside: () => 'none',
} as const;
