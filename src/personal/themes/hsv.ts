// A colour picker shows the shades of one hue: saturation from left to right, brightness from bottom to top.
import type { Hsl } from '#src/shell/theme/colors.ts';

/** All values are from 0 to 100. */
export function hsvToHsl(saturation: number, brightness: number): Pick<Hsl, 's' | 'l'> {
  const l = brightness * (1 - saturation / 200);
  return { s: l === 0 || l === 100 ? 0 : ((brightness - l) / Math.min(l, 100 - l)) * 100, l };
}

export function hsvOf({ s, l }: Hsl): { readonly s: number; readonly v: number } {
  const v = l + (s * Math.min(l, 100 - l)) / 100;
  return { s: v === 0 ? 0 : 2 * (1 - l / v) * 100, v };
}
