import type { CSSProperties } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import './gift-backdrop.css';

/** Spread over the whole sky, always in the same places. */
const GIFT_BACKDROP_STARS: readonly CSSProperties[] = Array.from({ length: 36 }, (_, index) => {
  const size = 2 + ((13 * index) % 3);
  return {
    left: `${(47 * index + 11) % 97}%`,
    top: `${(61 * index + 7) % 95}%`,
    width: size,
    height: size,
    animationDelay: `-${(370 * index) % 2600}ms`,
  };
});

export interface GiftBackdropProps {
  readonly stars?: boolean;
  readonly className?: string;
}

/** A night sky that fills its positioned parent. Elements after it are drawn on top. */
export const GiftBackdrop = ({ stars = true, className }: GiftBackdropProps) => (
  <span aria-hidden className={cn('gift-sky', className)}>
    <span className="gift-sky-glow" />
    <span className="gift-sky-glow" />
    <span className="gift-sky-glow" />
    {stars && GIFT_BACKDROP_STARS.map((place, index) => <span key={index} className="gift-star" style={place} />)}
  </span>
);
