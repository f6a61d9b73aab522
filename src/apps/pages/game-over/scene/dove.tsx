import { PixelArt } from './pixels.tsx';
import { DOVE_PERCHED, DOVE_WINGS_DOWN, DOVE_WINGS_UP } from './sprites.ts';

/** Comes in from above once the sea is calm, and stays on the wreck. */
export const Dove = () => (
  <div
    aria-hidden
    className="pointer-events-none absolute top-[85%] left-[28%] w-[26%] -translate-x-1/2 -translate-y-[87%]"
  >
    <div className="dove-fly-x">
      <div className="dove-fly-y relative">
        <PixelArt sprite={DOVE_PERCHED} className="dove-perched block w-full" />
        <div className="dove-flying">
          <PixelArt sprite={DOVE_WINGS_UP} className="dove-wing absolute inset-0 w-full" />
          <PixelArt sprite={DOVE_WINGS_DOWN} className="dove-wing dove-wing-down absolute inset-0 w-full" />
        </div>
      </div>
    </div>
  </div>
);
