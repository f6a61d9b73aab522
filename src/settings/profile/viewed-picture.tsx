import type { ImetaInfo } from '#src/core/profiles/imeta.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const Lightbox = lazyPart('elsewhere', async () => (await import('#src/media/lightbox/lightbox.tsx')).Lightbox);

interface ViewedPictureProps {
  readonly picture: ImetaInfo;
  /** Whose picture it is. */
  readonly name: string;
  readonly onClose: () => void;
}

/** A picture or banner of a profile over the whole page, for as long as it is rendered. */
export const ViewedPicture = ({ picture, name, onClose }: ViewedPictureProps) => (
  <AskedPart onFailure={onClose}>
    <Lightbox
      media={[{ ...picture, alt: name }]}
      currentIndex={0}
      onClose={onClose}
      onNext={() => {}}
      onPrev={() => {}}
    />
  </AskedPart>
);
