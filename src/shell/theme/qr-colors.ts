// A QR code in the colours of the theme that the page wears, as far as cameras can read them.
import { contrastRatio, hslToRgb, isDarkColor, parseHsl, rgbToHex, type Hsl, type Rgb } from './colors.ts';

export interface QrColors {
  /** Of the squares, which are the lighter ones on a dark theme. */
  readonly dark: string;
  /** Of the ground. */
  readonly light: string;
}

const MIN_CONTRAST = 3;
const LIGHTNESS_STEP = 2;
/** The text's colour has to be that much easier to see before it takes the place of the main one. */
const CLEARLY_BETTER = 1.5;
const WHITE: Rgb = [255, 255, 255];

export function qrColorsFromTheme(): QrColors {
  const [primary, foreground, background] = ['--primary', '--foreground', '--background'].map(readThemeColor);
  if (!primary) return { dark: '#000000', light: '#ffffff' };
  const isDark = background !== undefined && isDarkColor(`${background.h} ${background.s}% ${background.l}%`);
  const ground = isDark ? rgbOf(background) : WHITE;
  const accent = foreground && isBetterAccent(foreground, primary, ground) ? foreground : primary;
  return {
    dark: rgbToHex(...readableOn(ground, accent, isDark ? LIGHTNESS_STEP : -LIGHTNESS_STEP)),
    light: rgbToHex(...ground),
  };
}

function readThemeColor(name: string): Hsl | undefined {
  const color = parseHsl(getComputedStyle(document.documentElement).getPropertyValue(name));
  return Number.isNaN(color.h + color.s + color.l) ? undefined : color;
}

const isBetterAccent = (text: Hsl, primary: Hsl, ground: Rgb): boolean =>
  text.s >= 15 &&
  text.l >= 20 &&
  text.l <= 80 &&
  contrastRatio(rgbOf(text), ground) > CLEARLY_BETTER * contrastRatio(rgbOf(primary), ground);

/** The colour, made lighter or darker until it stands out. */
function readableOn(ground: Rgb, color: Hsl, step: number): Rgb {
  const rgb = rgbOf(color);
  const l = Math.min(100, Math.max(0, color.l + step));
  return contrastRatio(rgb, ground) >= MIN_CONTRAST || l === color.l ? rgb : readableOn(ground, { ...color, l }, step);
}

const rgbOf = ({ h, s, l }: Hsl): Rgb => hslToRgb(h, s, l);
