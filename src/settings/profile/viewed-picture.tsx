import type { ImetaInfo } from '#src/core/profiles/imeta.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const Lightbox = lazyPart('elsewhere', async () => (await import('#src/media/lightbox/lightbox.tsx')).Lightbox);

interface ViewedPictureProps {
  readonly picture: ImetaInfo;
  /** The name of the profile's owner. */
  readonly name: string;
  readonly onClose: () => void;
}

/** Shows a profile's avatar or banner on the whole page while it is mounted. */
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
