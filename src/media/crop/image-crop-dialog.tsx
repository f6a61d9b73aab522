import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { ImageCropEditorProps } from './image-crop-editor.tsx';

const ImageCropEditor = lazyPart('elsewhere', async () => (await import('./image-crop-editor.tsx')).ImageCropEditor);

export interface ImageCropDialogProps extends ImageCropEditorProps {
  readonly open: boolean;
}

/** The dialog for cropping images of all kinds. The editor loads on first use. */
export const ImageCropDialog = ({ open, ...props }: ImageCropDialogProps) =>
  open && (
    <AskedPart onFailure={props.onCancel}>
      <ImageCropEditor key={props.imageSrc} {...props} />
    </AskedPart>
  );
