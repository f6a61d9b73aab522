import type { ReactNode } from 'react';
import { MediaHoldContext, type MediaHold } from '#src/media/hold/media-hold.ts';
import { ShowAvatarsContext } from '#src/shell/ui/people/avatar.tsx';

const HOLD_ALL: MediaHold = { mode: 'strangers', media: () => true, host: () => true };

const showNone = () => false;
const showAll = () => true;

export interface StrangersMediaProps {
  readonly isStranger: boolean;
  readonly children: ReactNode;
}

/**
 * Media from strangers doesn't load automatically: the request would reveal the reader's IP address and that the
 * message was read.
 */
export const StrangersMedia = ({ children, isStranger }: StrangersMediaProps) => (
  <MediaHoldContext value={isStranger ? HOLD_ALL : undefined}>
    <ShowAvatarsContext value={isStranger ? showNone : showAll}>{children}</ShowAvatarsContext>
  </MediaHoldContext>
);
