// Colours for a QR code that match the current theme but remain readable for cameras.
import { contrastRatio, hslToRgb, isDarkColor, parseHsl, rgbToHex, type Hsl, type Rgb } from './colors.ts';

export interface QrColors {
  /** The colour of the modules. In a dark theme these are the lighter ones. */
  readonly dark: string;
  /** The background colour. */
  readonly light: string;
}

const MIN_CONTRAST = 3;
const LIGHTNESS_STEP = 2;
/** How much more contrast the text colour must have to be used instead of the primary colour. */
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

/** Lightens or darkens the colour until it has enough contrast. */
function readableOn(ground: Rgb, color: Hsl, step: number): Rgb {
  const rgb = rgbOf(color);
  const l = Math.min(100, Math.max(0, color.l + step));
  return contrastRatio(rgb, ground) >= MIN_CONTRAST || l === color.l ? rgb : readableOn(ground, { ...color, l }, step);
}

const rgbOf = ({ h, s, l }: Hsl): Rgb => hslToRgb(h, s, l);
