import { cn } from '#src/shell/ui/cn.ts';
import { communityGradient, communityHue } from './community-hue.ts';

export interface CommunityTileProps {
  readonly name: string;
  readonly communityId: string;
  readonly className?: string;
}

/** A community as a square: its first letter on its own colour. */
export function CommunityTile({ className, communityId, name }: CommunityTileProps) {
  const [initial = '·'] = Array.from(name.trim().toUpperCase());
  return (
    <span
      aria-hidden
      className={cn('grid flex-none place-items-center overflow-hidden bg-chrome font-semibold', className)}
    >
      <span
        className="grid size-full place-items-center"
        style={{ backgroundImage: communityGradient(communityHue(communityId)) }}
      >
        {initial}
      </span>
    </span>
  );
}
