// Options for members. The ones that everybody needs to render names are in `membership.ts`.
import type { ThemeColors } from '#src/core/config/app-config.ts';
import type { SovraLook } from './membership.ts';

export const SOVRA_EFFECT_EMOJI = {
  sparkles: '\u2728',
  hearts: '\u{1F496}',
  stars: '\u2B50',
  bubbles: '\u{1FAE7}',
} as const satisfies Record<NonNullable<SovraLook['effect']>, string>;

/** Initial look of a new membership. */
export const SOVRA_DEFAULT_STYLE = { name: 'aurora', frame: 'glow', effect: 'sparkles' } as const satisfies SovraLook;

export interface SovraThemePreset {
  readonly label: string;
  readonly emoji: string;
  readonly colors: ThemeColors;
}

/** Themes are compared by the JSON of their colours, so the order of the keys matters. */
export const SOVRA_THEME_PRESETS: readonly SovraThemePreset[] = [
  {
    label: 'Vaporwave',
    emoji: '\u{1F334}',
    colors: { background: '268 45% 12%', text: '185 80% 88%', primary: '315 95% 65%' },
  },
  {
    label: 'Gilded',
    emoji: '\u{1F451}',
    colors: { background: '30 20% 7%', text: '45 60% 88%', primary: '43 95% 55%' },
  },
  {
    label: 'Abyss',
    emoji: '\u{1F419}',
    colors: { background: '190 60% 6%', text: '175 40% 86%', primary: '165 85% 48%' },
  },
];
