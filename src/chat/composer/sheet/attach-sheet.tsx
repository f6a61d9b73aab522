import { isMediaGalleryAvailable } from '#src/media/device/device-gallery.ts';
import type { AttachSheetProps } from './attach-tiles.tsx';
import { DrawerAttachSheet } from './drawer-attach-sheet.tsx';
import { GalleryAttachSheet } from './gallery-attach-sheet.tsx';

/** All that can be added to a message by finger. Where the phone lets us, its latest photos are there at once. */
export const AttachSheet = (props: AttachSheetProps) =>
  isMediaGalleryAvailable() ? <GalleryAttachSheet {...props} /> : <DrawerAttachSheet {...props} />;
