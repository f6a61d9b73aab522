// A theme consists of three colours, from which all others are derived.
import type { ThemeColors } from '#src/core/config/app-config.ts';
import {
  contrastForeground,
  darkenHsl,
  formatHsl,
  isDarkColor,
  lightenHsl,
  mixHsl,
  parseHsl,
  type Hsl,
} from './colors.ts';

const TOKENS = [
  'background',
  'foreground',
  'card',
  'cardForeground',
  'popover',
  'popoverForeground',
  'primary',
  'primaryForeground',
  'secondary',
  'secondaryForeground',
  'muted',
  'mutedForeground',
  'accent',
  'accentForeground',
  'accent2',
  'destructive',
  'destructiveForeground',
  'success',
  'successForeground',
  'warning',
  'warningForeground',
  'border',
  'input',
  'ring',
  'chrome',
  'chromeDeep',
  'chromeDivider',
] as const;

export type PaletteToken = (typeof TOKENS)[number];
export type ThemePalette = Readonly<Record<PaletteToken, string>>;

/** The boot script `public/boot/theme.js` duplicates this for the first frame. Change both together. */
export function buildThemePalette({ background, text, primary }: ThemeColors): ThemePalette {
  const dark = isDarkColor(background);
  const grey = [background, text, primary].every((color) => parseHsl(color).s === 0);
  const raised = dark ? lightenHsl(background, 2) : background;
  const filled = dark ? lightenHsl(background, 8) : darkenHsl(background, 4);
  const line = lineColor(parseHsl(primary), dark);
  const palette: ThemePalette = {
    background,
    foreground: text,
    card: raised,
    cardForeground: text,
    popover: raised,
    popoverForeground: text,
    primary,
    primaryForeground: contrastForeground(primary),
    secondary: filled,
    secondaryForeground: text,
    muted: filled,
    mutedForeground: mutedColor(parseHsl(text), dark),
    accent: filled,
    accentForeground: text,
    border: line,
    input: line,
    ring: primary,
    ...(dark ? DARK_SIGNALS : LIGHT_SIGNALS),
    ...chromeColors(background, dark),
  };
  return grey ? withoutHue(palette, dark) : palette;
}

const DARK_SIGNALS = {
  accent2: '180 90% 55%',
  destructive: '0 72% 51%',
  destructiveForeground: '0 0% 95%',
  success: '142 60% 35%',
  successForeground: '138 60% 94%',
  warning: '43 96% 56%',
  warningForeground: '26 83% 14%',
};

const LIGHT_SIGNALS = {
  accent2: '190 85% 40%',
  destructive: '0 84.2% 60.2%',
  destructiveForeground: '210 40% 98%',
  success: '142 72% 29%',
  successForeground: '138 60% 94%',
  warning: '32 95% 36%',
  warningForeground: '48 100% 96%',
};

const lineColor = ({ h, s }: Hsl, dark: boolean): string =>
  dark ? formatHsl(h, s * 0.4, 30) : formatHsl(h, s * 0.5, 82);

const mutedColor = ({ h, s, l }: Hsl, dark: boolean): string =>
  dark
    ? formatHsl(h, Math.max(s * 0.7, 12), Math.max(l - 30, 40))
    : formatHsl(h, Math.max(s * 0.7, 18), Math.min(l + 35, 55));

function chromeColors(background: string, dark: boolean) {
  if (dark) {
    return {
      chrome: mixHsl(background, '0 0% 0%', 0.3),
      chromeDeep: mixHsl(background, '0 0% 0%', 0.4),
      chromeDivider: mixHsl(background, '0 0% 100%', 0.1),
    };
  }
  const { h, s, l } = parseHsl(background);
  const darker = (amount: number) => formatHsl(h, Math.min(s + 8, 100), Math.max(l - amount, 0));
  return { chrome: darker(6), chromeDeep: darker(9), chromeDivider: darker(13) };
}

/** If all three colours are grey, all derived ones are, too. */
function withoutHue(palette: ThemePalette, dark: boolean): ThemePalette {
  const neutral = (color: string) => formatHsl(0, 0, parseHsl(color).l);
  const onSignal = dark ? '0 0% 5%' : '0 0% 98%';
  return {
    ...palette,
    mutedForeground: neutral(palette.mutedForeground),
    accent2: palette.primary,
    destructive: dark ? '0 0% 78%' : '0 0% 25%',
    destructiveForeground: onSignal,
    success: dark ? '0 0% 70%' : '0 0% 30%',
    successForeground: onSignal,
    warning: dark ? '0 0% 82%' : '0 0% 22%',
    warningForeground: onSignal,
    chrome: neutral(palette.chrome),
    chromeDeep: neutral(palette.chromeDeep),
    chromeDivider: neutral(palette.chromeDivider),
  };
}

/** For example, `cardForeground` becomes `--card-foreground`. */
export const themeCssVarName = (token: PaletteToken): string =>
  `--${token.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;

/** The theme as inline styles that apply to everything inside an element. */
export function themePaletteCssVars(colors: ThemeColors): Record<string, string> {
  const palette = buildThemePalette(colors);
  return Object.fromEntries(TOKENS.map((token) => [themeCssVarName(token), palette[token]]));
}

export const themeCssText = (palette: ThemePalette): string =>
  `:root {\n${TOKENS.map((token) => `  ${themeCssVarName(token)}: ${palette[token]};`).join('\n')}\n}`;
