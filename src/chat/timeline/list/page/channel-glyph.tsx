'use no memo';

import { Lock, Volume2 } from 'lucide-react';
import { channelKindOf } from '#src/core/contracts/channel-kinds.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { CHANNEL_TRAITS } from './channel-traits.ts';

export interface ChannelGlyphProps {
  readonly isPrivate?: boolean;
  /** The channel's kind. Relay groups have others too, which are shown as a chat. */
  readonly view?: string | undefined;
  /** A call is in progress in the channel. */
  readonly occupied?: boolean;
  readonly className?: string;
}

export function ChannelGlyph({ isPrivate = false, view, occupied = false, className }: ChannelGlyphProps) {
  const kind = channelKindOf(view);
  const Shape = occupied ? Volume2 : CHANNEL_TRAITS[kind].icon;
  if (!isPrivate || occupied) return <Shape aria-hidden className={className} />;
  if (kind === 'chat') return <Lock aria-hidden className={className} />;
  return (
    <span aria-hidden className={cn('lucide relative inline-flex', className)}>
      <Shape className="size-full" />
      <Lock className="absolute -right-1 -bottom-1 size-2.5 stroke-3" />
    </span>
  );
}
