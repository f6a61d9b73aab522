// Colours are strings such as "222.2 84% 4.9%": hue, saturation and lightness, as in stored themes and CSS.

export interface Hsl {
  readonly h: number;
  readonly s: number;
  readonly l: number;
}
/** Channels from 0 to 255. */
export type Rgb = readonly [r: number, g: number, b: number];

/** Invalid parts become NaN. */
export function parseHsl(text: string): Hsl {
  const [h = NaN, s = NaN, l = NaN] = text.replaceAll('%', '').trim().split(/\s+/).map(Number.parseFloat);
  return { h, s, l };
}

export const formatHsl = (h: number, s: number, l: number): string =>
  `${oneDecimal(h)} ${oneDecimal(s)}% ${oneDecimal(l)}%`;

const oneDecimal = (value: number): number => Math.round(value * 10) / 10;

export function hslToRgb(h: number, s: number, l: number): Rgb {
  const lightness = l / 100;
  const reach = (s / 100) * Math.min(lightness, 1 - lightness);
  const channel = (n: number): number => {
    const k = (n + h / 30) % 12;
    return Math.round(255 * (lightness - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1))));
  };
  return [channel(0), channel(8), channel(4)];
}

function rgbToHsl(red: number, green: number, blue: number): Hsl {
  const [r, g, b] = [red / 255, green / 255, blue / 255];
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const spread = max - min;
  const l = (max + min) / 2;
  if (spread === 0) return { h: 0, s: 0, l: l * 100 };
  const s = l > 0.5 ? spread / (2 - max - min) : spread / (max + min);
  return { h: hueOf(r, g, b, max, spread) * 60, s: s * 100, l: l * 100 };
}

function hueOf(r: number, g: number, b: number, max: number, spread: number): number {
  if (max === r) return (g - b) / spread + (g < b ? 6 : 0);
  if (max === g) return (b - r) / spread + 2;
  return (r - g) / spread + 4;
}

/** Three or six hexadecimal digits, with or without "#". */
export const isHexColor = (text: string): boolean => /^#?(?:[0-9a-f]{3}|[0-9a-f]{6})$/i.test(text);

/** The text must satisfy `isHexColor`. */
export function hexToRgb(text: string): Rgb {
  const digits = text.replace('#', '');
  const full = digits.length === 3 ? digits.replaceAll(/./g, '$&$&') : digits;
  const channel = (at: number) => Number.parseInt(full.slice(at, at + 2), 16);
  return [channel(0), channel(2), channel(4)];
}

export const rgbToHex = (r: number, g: number, b: number): string =>
  `#${[r, g, b].map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;

export function hexToHsl(text: string): string {
  const { h, s, l } = rgbToHsl(...hexToRgb(text));
  return formatHsl(h, s, l);
}

export const hslToHex = (text: string): string => rgbToHex(...rgbOf(text));

export function rgbOf(text: string): Rgb {
  const { h, s, l } = parseHsl(text);
  return hslToRgb(h, s, l);
}

/** As defined by WCAG 2. */
function relativeLuminance(r: number, g: number, b: number): number {
  const linear = (channel: number): number => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b);
}

/** As defined by WCAG 2: from 1 (identical) to 21 (black on white). */
export function contrastRatio(first: Rgb, second: Rgb): number {
  const [one, other] = [relativeLuminance(...first), relativeLuminance(...second)];
  return (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05);
}

/** Whether a background of this colour needs light text. */
export const isDarkColor = (color: string): boolean => relativeLuminance(...rgbOf(color)) < 0.2;

/** White or near-black, whichever has more contrast on a background of this colour: at least 4.5:1. */
export const contrastForeground = (color: string): string =>
  relativeLuminance(...rgbOf(color)) > 0.18 ? '0 0% 1%' : '0 0% 100%';

export function lightenHsl(color: string, amount: number): string {
  const { h, s, l } = parseHsl(color);
  return formatHsl(h, s, Math.min(l + amount, 100));
}

export function darkenHsl(color: string, amount: number): string {
  const { h, s, l } = parseHsl(color);
  return formatHsl(h, s, Math.max(l - amount, 0));
}

/** `weight` is the proportion of `overlay`, from 0 to 1. */
export function mixHsl(base: string, overlay: string, weight: number): string {
  const [from, to] = [rgbOf(base), rgbOf(overlay)];
  const channel = (at: 0 | 1 | 2): number => Math.round(from[at] * (1 - weight) + to[at] * weight);
  const { h, s, l } = rgbToHsl(channel(0), channel(1), channel(2));
  return formatHsl(h, s, l);
}
