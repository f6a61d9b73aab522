import { useState } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Drawer, DrawerContent } from '#src/shell/ui/overlays/drawer.tsx';
import { useOpeningGuard } from '#src/shell/ui/overlays/use-opening-guard.ts';
import {
  AppsHeading,
  AttachAppsList,
  AttachTileBar,
  buildAttachTiles,
  SHEET_MESSAGES,
  type AttachSheetProps,
} from './attach-tiles.tsx';

/** Shows only the actions, in a drawer. */
export function DrawerAttachSheet({ open, onOpenChange, ...content }: AttachSheetProps) {
  const { formatMessage } = useAppIntl();
  const isOpening = useOpeningGuard(open);
  const guard = (event: Event) => isOpening() && event.preventDefault();
  const close = () => onOpenChange(false);
  return (
    <Drawer open={open} onOpenChange={onOpenChange}>
      <DrawerContent
        title={formatMessage(SHEET_MESSAGES.title)}
        className="max-h-[85dvh]"
        onPointerDownOutside={guard}
        onInteractOutside={guard}
      >
        <DrawerViews {...content} onClose={close} />
      </DrawerContent>
    </Drawer>
  );
}

type DrawerViewsProps = Pick<AttachSheetProps, 'actions' | 'apps' | 'gamePicker'> & { readonly onClose: () => void };

/** Mounted while the drawer is open, so that it starts with the actions each time. */
function DrawerViews({ actions, apps = [], gamePicker, onClose }: DrawerViewsProps) {
  const [showsApps, setShowsApps] = useState(false);
  if (!showsApps) {
    const tiles = buildAttachTiles(actions, apps, gamePicker, () => setShowsApps(true));
    return <AttachTileBar tiles={tiles} onClose={onClose} />;
  }
  return (
    <>
      <AppsHeading onBack={() => setShowsApps(false)} />
      <AttachAppsList apps={apps} gamePicker={gamePicker} onClose={onClose} />
    </>
  );
}
