'use no memo';

import { Hash, Lock, MessagesSquare, Volume2 } from 'lucide-react';
import { cn } from '#src/shell/ui/cn.ts';

export interface ChannelGlyphProps {
  readonly isPrivate?: boolean;
  /** The channel's view: "voice", "forum", or otherwise a chat. */
  readonly view?: string | undefined;
  /** A call is in progress in the channel. */
  readonly occupied?: boolean;
  readonly className?: string;
}

export function ChannelGlyph({ isPrivate = false, view, occupied = false, className }: ChannelGlyphProps) {
  const Shape = occupied || view === 'voice' ? Volume2 : view === 'forum' ? MessagesSquare : undefined;
  if (!Shape)
    return isPrivate ? <Lock aria-hidden className={className} /> : <Hash aria-hidden className={className} />;
  if (!isPrivate || occupied) return <Shape aria-hidden className={className} />;
  return (
    <span aria-hidden className={cn('lucide relative inline-flex', className)}>
      <Shape className="size-full" />
      <Lock className="absolute -right-1 -bottom-1 size-2.5 stroke-3" />
    </span>
  );
}
