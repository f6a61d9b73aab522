import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { GiftBackdrop } from '#src/personal/sovra/celebration/gift-backdrop.tsx';
import { GiftBox } from '#src/personal/sovra/celebration/gift-box.tsx';
import { parseSovraGiftSegment } from '#src/personal/sovra/gift-link.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { Link, usePageId } from '#src/shell/routes/router.tsx';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { GiftReveal } from './gift-reveal.tsx';

const MESSAGES = messageDescriptorMap({
  brokenTitle: { id: 'giftPage.brokenTitle', defaultMessage: 'This gift link didn’t work' },
  home: { id: 'giftPage.home', defaultMessage: 'Go to OSTREL' },
});

/** The page of a gift link. Everyone who has the link can open it. */
export function GiftPage() {
  const from = parseSovraGiftSegment(usePageId());
  const swipes = useSwipeRailLayout();
  usePageTitle('OSTREL Sovra');
  return (
    <>
      {swipes && <RailSlot />}
      <main className="relative isolate min-w-0 flex-1 overflow-hidden">
        <GiftBackdrop className="-z-1" />
        <div className="flex h-full overflow-y-auto pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]">
          <div className="m-auto grid w-full max-w-md grid-cols-1 justify-items-center gap-5 px-4 py-10 text-center">
            {from ? <GiftReveal key={from} from={from} /> : <GiftBrokenLink />}
          </div>
        </div>
      </main>
    </>
  );
}

function GiftBrokenLink() {
  const { formatMessage } = useAppIntl();
  return (
    <>
      <GiftBox rays={false} className="w-36 grayscale not-dark:brightness-75" />
      <h1 ref={takeLostFocus} tabIndex={-1} className="text-xl font-semibold">
        {formatMessage(MESSAGES.brokenTitle)}
      </h1>
      <Link to="/" className={buttonClass({ variant: 'primary', size: 'large' })}>
        {formatMessage(MESSAGES.home)}
      </Link>
    </>
  );
}
