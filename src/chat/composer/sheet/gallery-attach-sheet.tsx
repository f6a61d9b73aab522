import { Eye, EyeOff } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { GalleryItem } from '#src/media/device/device-gallery.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import {
  AppsHeading,
  AttachAppsList,
  AttachTileBar,
  buildAttachTiles,
  SHEET_MESSAGES,
  type AttachSheetProps,
} from './attach-tiles.tsx';
import { BottomSheet } from './bottom-sheet.tsx';
import { GalleryGrid, selectionOrder } from './gallery-grid.tsx';
import { GalleryPreview } from './gallery-preview.tsx';

const MESSAGES = messageDescriptorMap({
  clear: { id: 'attachSheet.clear', defaultMessage: 'Clear' },
  markSpoiler: { id: 'attachSheet.markSpoiler', defaultMessage: 'Mark as spoiler' },
  spoiler: { id: 'attachSheet.spoiler', defaultMessage: 'Spoiler' },
  addItems: {
    id: 'attachSheet.addItems',
    defaultMessage: 'Add {count} {count, plural, one {item} other {items}}',
  },
});

/** Shows the phone's latest photos above the actions. */
export function GalleryAttachSheet({ open, onOpenChange, ...content }: AttachSheetProps) {
  const { formatMessage } = useAppIntl();
  const [isExpanded, setExpanded] = useState(false);
  if (!open && isExpanded) setExpanded(false);
  return (
    <BottomSheet
      open={open}
      onOpenChange={onOpenChange}
      expanded={isExpanded}
      onExpandedChange={setExpanded}
      title={formatMessage(SHEET_MESSAGES.title)}
    >
      <span aria-hidden className="mx-auto my-2 h-1 w-9 flex-none rounded-full bg-wash-3" />
      <SheetViews {...content} {...{ open, isExpanded }} onExpand={setExpanded} onClose={() => onOpenChange(false)} />
    </BottomSheet>
  );
}

interface SheetViewsProps extends Omit<AttachSheetProps, 'onOpenChange'> {
  readonly isExpanded: boolean;
  readonly onExpand: (isExpanded: boolean) => void;
  readonly onClose: () => void;
}

/** Mounted while the sheet is visible, so that the selection resets each time. */
function SheetViews(props: SheetViewsProps) {
  const { actions, apps = [], gamePicker, isExpanded, onClose, onExpand, onPickGalleryItems, open } = props;
  const { formatMessage } = useAppIntl();
  const [showsApps, setShowsApps] = useState(false);
  const [selection, setSelection] = useState<readonly GalleryItem[]>([]);
  const [previewed, setPreviewed] = useState<GalleryItem>();
  const [spoiler, setSpoiler] = useState(false);
  // Apps are only shown in the fully open sheet; dragging it down closes them.
  if (showsApps && !isExpanded) setShowsApps(false);

  useAndroidBack(
    () => {
      if (previewed) setPreviewed(undefined);
      else if (isExpanded) onExpand(false);
      else onClose();
      return true;
    },
    open,
    'overlay',
  );

  const toggle = (item: GalleryItem) =>
    setSelection((current) =>
      selectionOrder(current, item) === undefined ? [...current, item] : current.filter(({ id }) => id !== item.id),
    );
  const add = (items: readonly GalleryItem[]) => {
    onClose();
    onPickGalleryItems(items, { spoiler });
  };
  const preview = (item: GalleryItem) => {
    if (!item.video && selection.length === 0) return add([item]);
    setPreviewed(item);
    onExpand(true);
  };
  const openApps = () => {
    setShowsApps(true);
    onExpand(true);
  };

  if (showsApps) {
    return (
      <>
        <AppsHeading onBack={() => onExpand(false)} />
        <AttachAppsList apps={apps} gamePicker={gamePicker} onClose={onClose} />
      </>
    );
  }
  return (
    <>
      <GalleryGrid
        selection={selection}
        scrolls={isExpanded}
        onToggle={toggle}
        onPreview={preview}
        onClearSelection={() => setSelection([])}
      />
      <SheetFoot>
        {selection.length > 0 && (
          <div className="flex items-center gap-2 px-3 pt-2">
            <Button variant="ghost" onClick={() => setSelection([])}>
              {formatMessage(MESSAGES.clear)}
            </Button>
            <Button
              variant="ghost"
              icon={spoiler ? <EyeOff /> : <Eye />}
              aria-label={formatMessage(MESSAGES.markSpoiler)}
              aria-pressed={spoiler}
              className="aria-pressed:bg-primary/15"
              onClick={() => setSpoiler(!spoiler)}
            >
              {formatMessage(MESSAGES.spoiler)}
            </Button>
            <Button variant="primary" className="ms-auto" onClick={() => add(selection)}>
              {formatMessage(MESSAGES.addItems, { count: selection.length })}
            </Button>
          </div>
        )}
        <AttachTileBar compact tiles={buildAttachTiles(actions, apps, gamePicker, openApps)} onClose={onClose} />
      </SheetFoot>
      {previewed && (
        <GalleryPreview
          item={previewed}
          order={selectionOrder(selection, previewed)}
          onToggle={toggle}
          onClose={() => setPreviewed(undefined)}
        />
      )}
    </>
  );
}

/**
 * Stays at the bottom of the screen while the sheet moves. Sets its height as a variable for the content that scrolls
 * behind it.
 */
function SheetFoot({ children }: { readonly children: ReactNode }) {
  const foot = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = foot.current;
    if (!element) return undefined;
    const observer = new ResizeObserver(() =>
      element.parentElement?.style.setProperty('--footer-h', `${element.offsetHeight}px`),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div
      ref={foot}
      className="absolute inset-x-0 bottom-0 translate-y-[calc(-1*var(--sheet-offset,0px))] border-t border-line bg-chrome pb-[env(safe-area-inset-bottom)]"
    >
      {children}
    </div>
  );
}
