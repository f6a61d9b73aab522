import type { ThemeColors } from '#src/core/config/app-config.ts';
import { BUILTIN_THEME_COLORS } from './builtin-colors.ts';

export interface ThemePreset {
  readonly label: string;
  readonly emoji: string;
  /** Shown without opening "more themes". */
  readonly featured: boolean;
  readonly colors: ThemeColors;
}

/** The initial colours of the theme editor. */
export const DEFAULT_CUSTOM_THEME_COLORS: ThemeColors = {
  background: '222 18% 9%',
  text: '220 14% 92%',
  primary: '235 80% 68%',
};

/** In the order of the picker. */
export const THEME_PRESETS: Readonly<Record<string, ThemePreset>> = {
  monochrome: { label: 'Monochrome', emoji: '◐', featured: true, colors: BUILTIN_THEME_COLORS.dark },
  sarvik: {
    label: 'Violet',
    emoji: '🟣',
    featured: true,
    colors: { background: '250 24% 5%', text: '260 22% 94%', primary: '267 80% 71%' },
  },
  lantern: {
    label: 'Lantern',
    emoji: '🏮',
    featured: true,
    colors: { background: '205 38% 8%', text: '38 18% 88%', primary: '38 85% 58%' },
  },
  midnight: {
    label: 'Midnight',
    emoji: '🌃',
    featured: true,
    colors: { background: '222 47% 8%', text: '213 31% 91%', primary: '217 91% 60%' },
  },
  ocean: {
    label: 'Ocean',
    emoji: '🌊',
    featured: true,
    colors: { background: '202 60% 9%', text: '190 30% 92%', primary: '190 90% 50%' },
  },
  forest: {
    label: 'Forest',
    emoji: '🌲',
    featured: true,
    colors: { background: '150 25% 8%', text: '140 20% 92%', primary: '142 70% 45%' },
  },
  ember: {
    label: 'Ember',
    emoji: '🔥',
    featured: true,
    colors: { background: '20 30% 8%', text: '30 25% 92%', primary: '18 90% 55%' },
  },
  grape: {
    label: 'Grape',
    emoji: '🍇',
    featured: true,
    colors: { background: '270 30% 9%', text: '270 20% 93%', primary: '270 80% 65%' },
  },
  rose: {
    label: 'Rose',
    emoji: '🌹',
    featured: true,
    colors: { background: '340 25% 9%', text: '340 20% 93%', primary: '340 85% 62%' },
  },
  slate: {
    label: 'Slate',
    emoji: '🪨',
    featured: false,
    colors: { background: '215 16% 12%', text: '210 16% 90%', primary: '210 16% 70%' },
  },
  gold: {
    label: 'Gold',
    emoji: '🪙',
    featured: false,
    colors: { background: '40 25% 8%', text: '45 30% 92%', primary: '43 90% 55%' },
  },
  mint: {
    label: 'Mint',
    emoji: '🌿',
    featured: false,
    colors: { background: '160 30% 96%', text: '165 30% 14%', primary: '165 70% 38%' },
  },
  sky: {
    label: 'Sky',
    emoji: '☁️',
    featured: false,
    colors: { background: '205 60% 97%', text: '210 35% 16%', primary: '205 85% 50%' },
  },
  sand: {
    label: 'Sand',
    emoji: '🏜️',
    featured: false,
    colors: { background: '40 40% 96%', text: '30 30% 16%', primary: '28 75% 50%' },
  },
  bubblegum: {
    label: 'Bubblegum',
    emoji: '🍬',
    featured: false,
    colors: { background: '320 70% 97%', text: '325 35% 18%', primary: '325 80% 58%' },
  },
};
