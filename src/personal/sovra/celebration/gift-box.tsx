import { cn } from '#src/shell/ui/cn.ts';
import './gift-box.css';

export interface GiftBoxProps {
  readonly open?: boolean;
  readonly shaking?: boolean;
  readonly rays?: boolean;
  /** Sets the width. The height is the same. */
  readonly className?: string;
}

/** A wrapped gift. When it opens, the lid flies off and a gem rises. */
export function GiftBox({ open = false, shaking = false, rays = true, className }: GiftBoxProps) {
  const movement = open ? undefined : shaking ? 'shakes' : 'bobs';
  return (
    <span aria-hidden data-open={open || undefined} className={cn('gift', className)}>
      {rays && <span className="gift-rays" />}
      <span className="gift-glow" />
      <span className="gift-parts" data-movement={movement}>
        {open && (
          <>
            <span className="gift-flash" />
            <span className="gift-warmth" />
            <span className="gift-gem">
              <span>{'\u{1F48E}'}</span>
            </span>
          </>
        )}
        <span className="gift-body" />
        <span className="gift-lid">
          <span className="gift-bow" />
        </span>
      </span>
    </span>
  );
}
