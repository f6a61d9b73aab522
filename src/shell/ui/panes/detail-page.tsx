import { ArrowLeft, X } from 'lucide-react';
import { useId, type ReactNode, type Ref } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '../../gestures/use-swipe-rail-layout.ts';
import { useBackOrHome } from '../../routes/navigation.ts';
import { takeLostFocus } from '../focus/focus-return.ts';
import { IconButton } from '../inputs/icon-button.tsx';
import { usePageTitle } from './page-title.ts';
import { RailSlot } from './rail-slot.tsx';
import { ScrollArea } from './scroll-area.tsx';

export interface DetailPageProps {
  readonly title: ReactNode;
  readonly icon?: ReactNode;
  /** Shown beside the title. */
  readonly actions?: ReactNode;
  readonly children: ReactNode;
  /** Replaces the back button if leaving the page discards something. */
  readonly dismiss?: { readonly label: string; readonly onDismiss: () => void };
  /** Overlays of the page, such as a dialog. */
  readonly overlay?: ReactNode;
  /** A ref to the scrolling element. */
  readonly scroller?: Ref<HTMLElement>;
}

/** The layout of simple pages: a header with a back button, and one column of content. */
export function DetailPage({ title, icon, actions, children, dismiss, overlay, scroller }: DetailPageProps) {
  const { formatMessage } = useAppIntl();
  const back = useBackOrHome();
  const swipes = useSwipeRailLayout();
  const titleId = useId();
  usePageTitle(typeof title === 'string' ? title : undefined);
  return (
    <>
      {swipes && <RailSlot />}
      <main className="flex h-full min-w-0 flex-1 flex-col bg-background pt-[env(safe-area-inset-top)]">
        <header className="@container flex h-12 w-full flex-none items-center gap-2 border-b border-chrome-divider bg-chrome px-2 touch:h-13">
          <IconButton
            label={dismiss?.label ?? formatMessage(COMMON_MESSAGES.back)}
            onClick={dismiss?.onDismiss ?? back}
          >
            {dismiss ? <X /> : <ArrowLeft />}
          </IconButton>
          {/* Hidden if large text on a small screen needs the space. */}
          <span className="contents @max-[16rem]:hidden">{icon}</span>
          <h1 id={titleId} ref={takeLostFocus} tabIndex={-1} className="truncate text-base font-semibold">
            {title}
          </h1>
          {actions}
        </header>
        <ScrollArea
          ref={scroller}
          aria-labelledby={titleId}
          className="min-h-0 flex-1 pb-[env(safe-area-inset-bottom)]"
        >
          <div className="mx-auto max-w-2xl space-y-4 p-3 sm:p-4">{children}</div>
        </ScrollArea>
        {overlay}
      </main>
    </>
  );
}
