import { isMediaGalleryAvailable } from '#src/media/device/device-gallery.ts';
import type { AttachSheetProps } from './attach-tiles.tsx';
import { DrawerAttachSheet } from './drawer-attach-sheet.tsx';
import { GalleryAttachSheet } from './gallery-attach-sheet.tsx';

/** The sheet for attaching things on touch screens. Shows the phone's latest photos if it gives access to them. */
export const AttachSheet = (props: AttachSheetProps) =>
  isMediaGalleryAvailable() ? <GalleryAttachSheet {...props} /> : <DrawerAttachSheet {...props} />;
