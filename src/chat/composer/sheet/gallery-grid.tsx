import { Images } from 'lucide-react';
import type { ReactNode, UIEvent } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { openGallerySettings, type GalleryItem } from '#src/media/device/device-gallery.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { GalleryTile } from './gallery-tile.tsx';
import { useDeviceGallery } from './use-device-gallery.ts';

const MESSAGES = messageDescriptorMap({
  sharePhotos: { id: 'attachSheet.sharePhotos', defaultMessage: 'Share photos and videos' },
  accessPrompt: {
    id: 'attachSheet.accessPrompt',
    defaultMessage: 'Let OSTREL show your recent photos and videos here.',
  },
  allowAccess: { id: 'attachSheet.allowAccess', defaultMessage: 'Allow access' },
  accessDenied: {
    id: 'attachSheet.accessDenied',
    defaultMessage: 'Photo access is turned off for OSTREL. Turn it on in settings to see your recent photos here.',
  },
  openSettings: { id: 'attachSheet.openSettings', defaultMessage: 'Open settings' },
  limitedAccess: {
    id: 'attachSheet.limitedAccess',
    defaultMessage: 'OSTREL can only see the photos and videos you chose.',
  },
  manage: { id: 'attachSheet.manage', defaultMessage: 'Manage' },
  loadFailed: { id: 'attachSheet.loadFailed', defaultMessage: "Couldn't load your gallery." },
  empty: { id: 'attachSheet.empty', defaultMessage: 'No photos or videos yet.' },
});

/** How far before the end the next page loads. */
const AHEAD_PX = 400;

export interface GalleryGridProps {
  readonly selection: readonly GalleryItem[];
  /** The grid scrolls only when the sheet is fully open; before that, dragging moves the sheet. */
  readonly scrolls: boolean;
  readonly onToggle: (item: GalleryItem) => void;
  readonly onPreview: (item: GalleryItem) => void;
  readonly onClearSelection: () => void;
}

export function GalleryGrid({ selection, scrolls, onToggle, onPreview, onClearSelection }: GalleryGridProps) {
  const { formatMessage } = useAppIntl();
  const { access, hasFailed, isLoading, items, readOn, request, retry } = useDeviceGallery(onClearSelection);
  if (access === 'checking') return <div className="flex-1" />;
  if (access === 'prompt' || access === 'denied') {
    const isDenied = access === 'denied';
    return (
      <Centered>
        <EmptyState
          icon={<Images />}
          action={
            <Button
              variant="primary"
              // The user can press the button again.
              onClick={isDenied ? () => void openGallerySettings().catch(() => {}) : request}
            >
              {formatMessage(isDenied ? MESSAGES.openSettings : MESSAGES.allowAccess)}
            </Button>
          }
        >
          <strong className="mb-1 block font-semibold text-foreground">{formatMessage(MESSAGES.sharePhotos)}</strong>
          {formatMessage(isDenied ? MESSAGES.accessDenied : MESSAGES.accessPrompt)}
        </EmptyState>
      </Centered>
    );
  }

  const onScroll = ({ currentTarget: { clientHeight, scrollHeight, scrollTop } }: UIEvent<HTMLElement>) => {
    if (scrollTop + clientHeight >= scrollHeight - AHEAD_PX) readOn();
  };
  return (
    <>
      {access === 'limited' && (
        <div className="flex items-center gap-3 px-4 pb-2 text-sm text-muted-foreground">
          <span className="flex-1">{formatMessage(MESSAGES.limitedAccess)}</span>
          <Button size="small" onClick={request}>
            {formatMessage(MESSAGES.manage)}
          </Button>
        </div>
      )}
      {items.length > 0 ? (
        <div
          data-sheet-scroll=""
          onScroll={onScroll}
          className={cn(
            'min-h-0 flex-1 overflow-y-auto overscroll-contain pb-[calc(var(--footer-h,5.5rem)+0.5rem)]',
            scrolls ? 'touch-list' : 'touch-surface',
          )}
        >
          <div className="grid grid-cols-3 gap-0.5 sm:grid-cols-4">
            {items.map((item) => (
              <GalleryTile
                key={item.id}
                item={item}
                order={selectionOrder(selection, item)}
                onToggle={onToggle}
                onPreview={onPreview}
              />
            ))}
          </div>
        </div>
      ) : (
        <Centered>
          {isLoading ? (
            <Spinner className="m-auto size-6" />
          ) : hasFailed ? (
            <EmptyState
              icon={<Images />}
              action={<Button onClick={retry}>{formatMessage(COMMON_MESSAGES.retry)}</Button>}
            >
              {formatMessage(MESSAGES.loadFailed)}
            </EmptyState>
          ) : (
            <EmptyState icon={<Images />}>{formatMessage(MESSAGES.empty)}</EmptyState>
          )}
        </Centered>
      )}
    </>
  );
}

/** Centres its content in the visible part of the sheet, above the footer. */
const Centered = ({ children }: { readonly children: ReactNode }) => (
  <div className="flex min-h-0 flex-1 pb-[calc(var(--footer-h,5.5rem)+var(--sheet-offset,0px))]">{children}</div>
);

/** The item's position in the selection, starting at 1; `undefined` if it isn't selected. */
export function selectionOrder(selection: readonly GalleryItem[], { id }: GalleryItem): number | undefined {
  const at = selection.findIndex((item) => item.id === id);
  return at < 0 ? undefined : at + 1;
}
