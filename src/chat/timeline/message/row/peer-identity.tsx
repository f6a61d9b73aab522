'use no memo';

// The appearance of a mesh peer without a profile: an initial on a background in the peer's colour.
import type { ComponentProps } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { initialOf } from '#src/shell/ui/people/avatar-initial.tsx';
import type { DisplayIdentity } from '../types.ts';
import { tintOf } from './name-look.ts';

export const peerGround = (color: string | undefined): string =>
  color ? 'bg-[color-mix(in_srgb,var(--tint)_20%,transparent)]' : 'bg-wash-2';

export function PeerAvatar({
  identity,
  className,
}: {
  readonly identity: DisplayIdentity;
  readonly className?: string;
}) {
  const { name, color } = identity;
  return (
    <span
      aria-hidden
      style={tintOf(color)}
      className={cn('grid flex-none place-items-center rounded-full font-semibold', peerGround(color), className)}
    >
      <span className={cn(color && 'tinted')}>{initialOf(name)}</span>
    </span>
  );
}

export function PeerName({
  identity,
  className,
  ...props
}: { readonly identity: DisplayIdentity } & ComponentProps<'span'>) {
  const { name, color, suffix } = identity;
  return (
    <span className={cn('name', color && 'tinted', className)} style={tintOf(color)} {...props}>
      {name}
      {suffix && <span className="font-normal">#{suffix}</span>}
    </span>
  );
}
