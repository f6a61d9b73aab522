import {
  memo,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useState,
  useTransition,
  type ReactNode,
  type Ref,
  type TransitionStartFunction,
} from 'react';
import { isBootSettled, markBootSettled } from '#src/core/sync/boot-settled.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { TimelineEntry } from '../entries/types.ts';
import type { TimelineHandle, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { TimelineSkeleton } from './dividers/timeline-skeleton.tsx';
import { useShownEntries } from './hidden/use-shown-entries.ts';
import { BeforeDrawing } from './scroll/before-drawing.tsx';
import { RowMenuProvider } from './row-menu.tsx';
import { TimelineRows, type RenderMessage } from './timeline-rows.tsx';
import { TimelineScroller, type Jumps } from './timeline-scroller.ts';
import { useLoadingActivity } from './use-loading-activity.ts';
import { useOncePerFrame } from './use-once-per-frame.ts';
import { usePerfMarkOnce } from './use-perf-mark-once.ts';
import { buildRenderItems } from './window/build-render-items.ts';
import { ChatEntries } from './window/chat-entries.ts';
import { locateWindow, type WindowEdges } from './window/timeline-window.ts';

const NothingToShow = lazyPart('page', async () => (await import('./nothing-to-show.tsx')).NothingToShow);
const JumpToUnread = lazyPart('page', async () => (await import('./jump-buttons.tsx')).JumpToUnread);
const JumpToPresent = lazyPart('page', async () => (await import('./jump-buttons.tsx')).JumpToPresent);

/** Shorter gaps close before the reader gets there. */
const GAP_MS = 500;

const LABEL = { id: 'messageTimeline.messages', defaultMessage: 'Messages' };

/** The newest rows are rendered in steps, so that a conversation appears immediately. */
const OPENING_ROWS = [0, 12, 30] as const;
const LAST_STEP = OPENING_ROWS.length - 1;

interface Opening {
  readonly edges: WindowEdges;
  readonly step: number;
}
const OPENING: Opening = { edges: {}, step: 0 };
/** When the app starts, nothing else needs to respond, so the first step is skipped. */
const FIRST_OPENING: Opening = { edges: {}, step: 1 };
const NO_JUMPS: Jumps = { toPresent: false, toUnread: false };

export interface MessageTimelineProps {
  readonly transport: TimelineTransport;
  readonly renderMessage: RenderMessage;
  /** Everything to show, oldest first. Defaults to the transport's messages. */
  readonly entries?: readonly TimelineEntry[];
  readonly emptyState?: ReactNode;
  /** Fills the space above a conversation that is shorter than the view. */
  readonly beginning?: ReactNode;
  readonly handleRef?: Ref<TimelineHandle>;
  /** The id of the first unread message or entry. */
  readonly newDividerId?: string;
  /** The conversation is still synchronising with the relays. */
  readonly syncing?: boolean;
  readonly syncFailed?: boolean;
}

/** The scrolling message list of any conversation. Only rows near the view are rendered. */
export function MessageTimeline(props: MessageTimelineProps) {
  const [isPreparing, startPreparing] = useTransition();
  // Props are held back during the transition: each new message would restart it.
  return <Timeline {...useOncePerFrame(props, isPreparing)} startPreparing={startPreparing} />;
}

interface TimelineProps extends MessageTimelineProps {
  readonly startPreparing: TransitionStartFunction;
}

const Timeline = memo(function Timeline({ startPreparing, ...props }: TimelineProps) {
  const { transport, newDividerId } = props;
  const [chatEntries] = useState(() => new ChatEntries());
  const allEntries = props.entries ?? chatEntries.of(transport.messages);
  const entries = useShownEntries(allEntries);
  const isAwaited = useIsAwaited(transport.isLoading, allEntries.length === 0);
  const isShown = !isAwaited && entries.length > 0;

  const [opening, setOpening] = useState(() => (isBootSettled() ? OPENING : FIRST_OPENING));
  const [unfoldedIds, setUnfoldedIds] = useState<ReadonlySet<string>>(new Set());
  const unfold = (ids: readonly string[], isOpen: boolean) => {
    const given = new Set(ids);
    setUnfoldedIds((known) => new Set([...[...known].filter((id) => !given.has(id)), ...(isOpen ? given : [])]));
  };
  const [jumps, setJumps] = useState(NO_JUMPS);
  const [scroller] = useState(
    () =>
      new TimelineScroller({
        drawWindow: (edges) => setOpening(({ step }) => ({ edges, step })),
        prepareWindow: (edges) => startPreparing(() => setOpening(({ step }) => ({ edges, step }))),
        grow: () => setOpening(({ edges, step }) => ({ edges, step: Math.min(step + 1, LAST_STEP) })),
        startOver: () => setOpening(OPENING),
        unfold: (ids) => unfold(ids, true),
        offerJumps: setJumps,
      }),
  );
  // After this, the list opens at its newest message again.
  if (!isShown && opening !== OPENING && opening !== FIRST_OPENING) setOpening(OPENING);

  const list = { entries, quarantinedIds: transport.quarantinedIds };
  const { step } = opening;
  const edges = scroller.survivingEdges(opening.edges, list);
  if (edges !== opening.edges) setOpening({ edges, step });
  const window = locateWindow(list, edges, OPENING_ROWS[step] ?? 0);
  const [headId, setHeadId] = useState<string>();
  const firstId = window.start === 0 ? entries[0]?.id : headId;
  if (firstId !== headId) setHeadId(firstId);
  const isGapShown = useDelayedFlag(transport.gapEndSecs !== undefined, GAP_MS);
  const { items, floodKeys } = buildRenderItems(list, window, {
    pausedIds: transport.pausedIds,
    ruledIds: transport.ruledIds,
    doubtfulIds: transport.doubtfulIds,
    rotationDividerIds: transport.rotationDividerIds,
    gapEndSecs: isGapShown ? transport.gapEndSecs : undefined,
    newDividerId,
    headId,
  });

  useImperativeHandle(props.handleRef, () => scroller, [scroller]);
  useLayoutEffect(() => {
    scroller.afterDrawing({
      list,
      window,
      edges,
      hasRows: items.length > 0,
      isGrown: step === LAST_STEP,
      floodKeys,
      unfoldedIds,
      newDividerId,
      transport,
    });
  });

  useLoadingActivity('older', transport.isLoadingOlder);
  useLoadingActivity('newer', transport.isLoadingNewer);
  const hasFirstRows = !transport.isLoading && transport.messages.length > 0;
  usePerfMarkOnce('timeline.first rows', hasFirstRows, `${transport.messages.length} messages`);
  // If all messages are muted or hidden, no rows will come.
  const isFirstScreenDrawn = hasFirstRows && (items.length > 0 || entries.length === 0);
  useEffect(() => {
    if (isFirstScreenDrawn) markBootSettled();
  }, [isFirstScreenDrawn]);
  // A conversation without messages can still show something else, such as a notice about its timer.
  const isEmpty = !isAwaited && transport.messages.length === 0 && !props.syncing;
  useUncoverPage(isFirstScreenDrawn || isEmpty);

  const { formatMessage } = useAppIntl();
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      {isAwaited && <TimelineSkeleton />}
      {!isAwaited && !isShown && (
        <SeldomPart place={<div className="flex-1" />}>
          <NothingToShow {...props} />
        </SeldomPart>
      )}
      {isShown && (
        <RowMenuProvider>
          <ScrollArea
            ref={scroller.attach}
            // A region, not a log: screen readers should only announce new messages of others, which `Arrivals` does.
            aria-label={formatMessage(LABEL)}
            className="flex flex-1 flex-col [overflow-anchor:none]"
          >
            {/* Must be the first child: the scroller measures it. */}
            <div className="mt-auto flex-none py-4">
              <BeforeDrawing onDraw={scroller.beforeDrawing}>
                <TimelineRows
                  items={items}
                  renderMessage={props.renderMessage}
                  unfoldedIds={unfoldedIds}
                  onToggleFlood={unfold}
                />
              </BeforeDrawing>
            </div>
            {!transport.hasMore && props.beginning}
          </ScrollArea>
          <SeldomPart>
            {jumps.toUnread && <JumpToUnread onClick={scroller.jumpToUnread} />}
            {jumps.toPresent && <JumpToPresent onClick={scroller.jumpToPresent} />}
          </SeldomPart>
        </RowMenuProvider>
      )}
    </div>
  );
});

/**
 * Whether messages are still loading: at the beginning, and after a list has lost all its messages until the next load
 * ends.
 */
function useIsAwaited(isLoading: boolean, isEmpty: boolean): boolean {
  const [hadEntries, setHadEntries] = useState(false);
  const hasThem = !isLoading && (hadEntries || !isEmpty);
  if (hasThem !== hadEntries) setHadEntries(hasThem);
  return isLoading || (isEmpty && hasThem);
}
