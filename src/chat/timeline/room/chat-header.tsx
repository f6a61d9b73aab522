'use no memo';

// Parts of a conversation's header that all kinds of chat share.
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

/** The picture of a channel or group, or the first letter of its name. */
export function ChannelAvatar({ name = '', src }: ChannelAvatarProps) {
  const classes = 'size-8 flex-none rounded-sm ring-1 ring-line';
  // Decodes synchronously: an image that was shown a moment ago then reappears without a gap.
  if (src) return <img src={src} alt="" decoding="sync" className={cn(classes, 'object-cover')} />;
  const [letter = '#'] = name.trim();
  return (
    <span aria-hidden className={cn(classes, 'grid place-items-center bg-wash font-semibold')}>
      {letter.toUpperCase()}
    </span>
  );
}

/** The buttons at the end of the header. */
export const ChatHeaderActions = ({ children }: { readonly children: ReactNode }) => (
  <div className="ms-auto flex flex-none items-center">{children}</div>
);
