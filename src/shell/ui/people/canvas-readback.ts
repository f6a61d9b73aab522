const TEST_COLORS = [
  [255, 0, 0],
  [0, 255, 0],
  [0, 0, 255],
  [200, 120, 40],
] as const;
const TOLERANCE = 3;

let reliable: boolean | undefined;

/** To prevent tracking, some browsers add noise to canvas reads. Images generated from these would be unusable. */
export function isCanvasReadbackReliable(): boolean {
  return (reliable ??= testReadback());
}

function testReadback(): boolean {
  const context = createContext();
  if (!context?.fillRect || !context.getImageData) return true;
  try {
    TEST_COLORS.forEach(([r, g, b], x) => {
      context.fillStyle = `rgb(${r}, ${g}, ${b})`;
      context.fillRect(x, 0, 1, 1);
    });
    const { data } = context.getImageData(0, 0, TEST_COLORS.length, 1);
    const expected = TEST_COLORS.flatMap((color) => [...color, 255]);
    return expected.every((value, at) => Math.abs(value - (data[at] ?? 0)) <= TOLERANCE);
  } catch {
    return false;
  }
}

function createContext(): CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D | null {
  try {
    if (typeof document === 'undefined') return new OffscreenCanvas(TEST_COLORS.length, 1).getContext('2d');
    const canvas = document.createElement('canvas');
    canvas.width = TEST_COLORS.length;
    canvas.height = 1;
    return canvas.getContext('2d', { willReadFrequently: true });
  } catch {
    return null;
  }
}
