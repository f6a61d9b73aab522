'use no memo';

// The pieces of a conversation's header that every kind of chat shares.
import type { ComponentProps, ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';

export const ChatHeaderBar = ({ className, ...props }: ComponentProps<'header'>) => (
  <header
    className={cn('flex h-12 flex-none items-center gap-2 border-b border-chrome-divider px-2 touch:h-13', className)}
    {...props}
  />
);

export interface ChannelAvatarProps {
  readonly src?: string | undefined;
  readonly name?: string | undefined;
}

/** The picture of a place; without one the first letter of its name. */
export function ChannelAvatar({ name = '', src }: ChannelAvatarProps) {
  const look = 'size-8 flex-none rounded-sm ring-1 ring-line';
  // What the page showed a moment ago stays without a gap.
  if (src) return <img src={src} alt="" decoding="sync" className={cn(look, 'object-cover')} />;
  const [letter = '#'] = name.trim();
  return (
    <span aria-hidden className={cn(look, 'grid place-items-center bg-wash font-semibold')}>
      {letter.toUpperCase()}
    </span>
  );
}

/** Stands at the end of the header. */
export const ChatHeaderActions = ({ children }: { readonly children: ReactNode }) => (
  <div className="ms-auto flex flex-none items-center">{children}</div>
);
