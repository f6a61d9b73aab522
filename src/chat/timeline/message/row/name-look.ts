// Styles shared by the names and avatars of members and mesh peers.
import type { CSSProperties } from 'react';

/** Positioned beside the name and the first line of text. */
export const AVATAR = 'row-span-2 mt-0.5 size-9 self-start';
export const AUTHOR_LINE = 'author-line';

export const tintOf = (color: string | undefined): CSSProperties | undefined =>
  color ? ({ '--tint': color } as CSSProperties) : undefined;
