import { ArrowLeft, ChevronRight, LayoutGrid } from 'lucide-react';
import type { ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { GalleryItem } from '#src/media/device/device-gallery.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

export const SHEET_MESSAGES = messageDescriptorMap({
  title: { id: 'attachSheet.title', defaultMessage: 'Attach' },
  apps: { id: 'attachSheet.apps', defaultMessage: 'Apps' },
  games: { id: 'attachSheet.games', defaultMessage: 'Games' },
});

/** Something to attach to a message or to do in its chat. */
export interface AttachTile {
  readonly id: string;
  readonly label: string;
  readonly icon: ReactNode;
  readonly onSelect: () => void;
  readonly disabled?: boolean | undefined;
  /** The tile's feature is currently on. */
  readonly active?: boolean | undefined;
}

export interface AttachSheetProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly actions: readonly AttachTile[];
  readonly apps?: readonly AttachTile[] | undefined;
  readonly gamePicker?: ReactNode;
  /** In the order in which they were picked. */
  readonly onPickGalleryItems: (items: readonly GalleryItem[], options: { readonly spoiler: boolean }) => void;
}

const APPS = 'apps';

/** Adds a tile that opens the apps, if there are any. */
export function buildAttachTiles(
  actions: readonly AttachTile[],
  apps: readonly AttachTile[],
  gamePicker: ReactNode,
  onOpenApps: () => void,
): readonly AttachTile[] {
  if (apps.length === 0 && !gamePicker) return actions;
  return [...actions, { id: APPS, label: translate(SHEET_MESSAGES.apps), icon: <LayoutGrid />, onSelect: onOpenApps }];
}

interface AttachTileBarProps {
  readonly tiles: readonly AttachTile[];
  /** Closes the sheet before the tile's action runs. */
  readonly onClose: () => void;
  /** A single low row for the gallery's footer. */
  readonly compact?: boolean;
}

export function AttachTileBar({ tiles, onClose, compact = false }: AttachTileBarProps) {
  return (
    <div className={cn('grid', compact ? 'auto-cols-fr grid-flow-col px-1 py-1.5' : 'grid-cols-4 gap-y-3 py-2')}>
      {tiles.map(({ active, disabled, icon, id, label, onSelect }) => (
        <button
          key={id}
          type="button"
          disabled={disabled}
          className="grid min-w-0 justify-items-center gap-1.5 px-1 text-xs disabled:opacity-50"
          onClick={() => {
            if (id !== APPS) onClose();
            onSelect();
          }}
        >
          <AttachIcon active={active} className={compact ? 'h-11 w-12' : 'size-14'}>
            {icon}
          </AttachIcon>
          <span className="max-w-full truncate">{label}</span>
        </button>
      ))}
    </div>
  );
}

interface AttachIconProps {
  readonly active?: boolean | undefined;
  readonly className: string;
  readonly children: ReactNode;
}

const AttachIcon = ({ active = false, className, children }: AttachIconProps) => (
  <span
    aria-hidden
    className={cn(
      'cut grid place-items-center [&>.lucide]:size-5',
      active ? 'bg-primary text-primary-foreground' : 'bg-wash-2',
      className,
    )}
  >
    {children}
  </span>
);

interface AttachAppsListProps {
  readonly apps: readonly AttachTile[];
  readonly gamePicker: ReactNode;
  readonly onClose: () => void;
}

/** The list scrolls by itself, so the surrounding drawer or sheet must not follow the finger. */
export function AttachAppsList({ apps, gamePicker, onClose }: AttachAppsListProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div
      data-sheet-scroll=""
      data-vaul-no-drag=""
      className="flex min-h-0 flex-1 touch-list flex-col overflow-y-auto overscroll-contain px-2 pb-4"
    >
      {apps.map(({ active, disabled, icon, id, label, onSelect }) => (
        <button
          key={id}
          type="button"
          disabled={disabled}
          className="flex min-h-14 items-center gap-3 px-2 text-start text-base disabled:opacity-50"
          onClick={() => {
            onClose();
            onSelect();
          }}
        >
          <AttachIcon active={active} className="size-10">
            {icon}
          </AttachIcon>
          <span className="min-w-0 flex-1 truncate">{label}</span>
          <ChevronRight aria-hidden className="size-3.5 stroke-2" />
        </button>
      ))}
      {gamePicker && (
        <>
          <h3 className="caps mt-4 mb-2 px-2 text-muted-foreground">{formatMessage(SHEET_MESSAGES.games)}</h3>
          <div className="-mx-2 flex-none">{gamePicker}</div>
        </>
      )}
    </div>
  );
}

export function AppsHeading({ onBack }: { readonly onBack: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="flex items-center gap-1 px-1 pb-1">
      <IconButton label={formatMessage(COMMON_MESSAGES.back)} onClick={onBack}>
        <ArrowLeft />
      </IconButton>
      <h2 className="text-base font-semibold">{formatMessage(SHEET_MESSAGES.apps)}</h2>
    </div>
  );
}
