import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { communityGradient, communityHue } from '../join/community-hue.ts';
import type { ListedCommunity } from './use-listed-community.ts';

/** The community's banner, or else its name on its icon, which is enlarged and blurred. */
export function ListingBanner({
  community: { banner, bundle, icon, name },
}: {
  readonly community: Pick<ListedCommunity, 'banner' | 'bundle' | 'icon' | 'name'>;
}) {
  const picture = useDecryptedImage(banner);
  return (
    <div
      aria-hidden
      // Has its own round corners, because clipping every card would slow down scrolling.
      className="relative grid h-24 flex-none place-items-center rounded-t-[calc(var(--radius)-1px)] bg-chrome"
      style={picture ? undefined : { backgroundImage: communityGradient(communityHue(bundle.community_id)) }}
    >
      {picture ? (
        <img src={picture} alt="" className="absolute inset-0 size-full rounded-t-[inherit] object-cover" />
      ) : (
        <>
          <BlurredIcon icon={icon} />
          <span className="relative max-w-full truncate px-4 text-lg font-semibold">
            <bdi>{name}</bdi>
          </span>
        </>
      )}
    </div>
  );
}

function BlurredIcon({ icon }: Pick<ListedCommunity, 'icon'>) {
  const picture = useDecryptedImage(icon);
  return (
    picture && (
      <span className="absolute inset-0 overflow-hidden rounded-t-[inherit]">
        <img src={picture} alt="" className="size-full scale-125 object-cover opacity-50 blur-2xl" />
      </span>
    )
  );
}
