import { useLayoutEffect, useRef } from 'react';
import { createRandom } from '#src/shell/ui/brand/noise-field.ts';

const CELL_PX = 5;
const SEED = 2166136261;
const BASE = [110, 225, 235];
const ACCENT = [240, 95, 170];
/** Each step lights up some cells and dims the others. */
const STEPS = 5;

const MASK = 'radial-gradient(60rem 44rem at 50% 0, #000 30%, transparent 92%)';
const LIGHT = 'radial-gradient(60rem 38rem at 50% 34%, hsl(var(--primary) / 0.09), transparent 70%)';

/** The light behind the crest: a soft glow, and the slopes of a larger crest made of noise. */
export function LandingGlow() {
  const canvas = useRef<HTMLCanvasElement>(null);
  // A layout effect, because otherwise the first frame would show the crest alone.
  useLayoutEffect(() => {
    const element = canvas.current;
    if (!element) return undefined;
    const observer = new ResizeObserver(() => drawSlopes(element));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div aria-hidden className="pointer-events-none fixed inset-0 -z-1" style={{ background: LIGHT }}>
      <canvas
        ref={canvas}
        // In a low window it moves up with the crest, so that its slopes stay next to the text.
        className="absolute bottom-0 h-[max(100%,50%+26rem)] w-full opacity-60 [image-rendering:pixelated]"
        style={{ mask: MASK, WebkitMask: MASK }}
      />
    </div>
  );
}

function drawSlopes(canvas: HTMLCanvasElement): void {
  const context = canvas.getContext('2d');
  const width = Math.ceil(canvas.clientWidth / CELL_PX);
  const height = Math.ceil(canvas.clientHeight / CELL_PX);
  if (!context || width === 0 || height === 0) return;
  canvas.width = width;
  canvas.height = height;
  const image = new ImageData(width, height);
  const random = createRandom(SEED);
  for (let step = 0; step < STEPS; step++) {
    for (let cell = 0; cell < width * height; cell++) {
      const share = 0.0448 * density((cell % width) - width / 2, Math.floor(cell / width));
      const chance = random();
      const brightness = chance < share ? (35 + (chance / 0.0448) * 130) * 0.65 : 0;
      const faded = Math.max(0, (image.data[cell * 4 + 3] ?? 0) * 0.72 - 1);
      if (brightness > faded) image.data.set((chance * 31) % 1 < 0.15 ? ACCENT : BASE, cell * 4);
      image.data[cell * 4 + 3] = Math.max(brightness, faded);
    }
  }
  context.putImageData(image, 0, 0);
}

/** The fraction of cells that light up at this distance from the centre: high along the two slopes, low elsewhere. */
function density(fromMiddle: number, row: number): number {
  const inside = (row - 5) * 0.5526 - Math.abs(fromMiddle);
  return inside > 0 && inside < 22 ? 3 * (1 - inside / 24) ** 1.5 : 0.1;
}
