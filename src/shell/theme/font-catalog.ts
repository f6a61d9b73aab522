import { getBuildConfig } from '#src/core/config/build-config.ts';

export type FontCategory = 'sans' | 'serif' | 'mono' | 'display' | 'handwriting';

export interface CatalogFont {
  readonly family: string;
  readonly url: string;
  readonly category: FontCategory;
}

const SERVICE = getBuildConfig('FONT_SERVICE');

/** The fonts that themes can use, in the order of the picker. Empty if no font service is set. */
export const FONT_CATALOG: readonly CatalogFont[] = [
  ...fonts('sans', variableFile, ['Inter', 'DM Sans', 'Outfit', 'Montserrat', 'Nunito']),
  ...fonts('serif', variableFile, ['Lora', 'Merriweather', 'Playfair Display']),
  ...fonts('mono', variableFile, ['JetBrains Mono']),
  ...fonts('mono', regularFile, ['Courier Prime']),
  ...fonts('display', variableFile, ['Comfortaa', 'Fredoka']),
  ...fonts('display', regularFile, [
    'Permanent Marker',
    'Cherry Bomb One',
    'Creepster',
    'Silkscreen',
    'Bungee Shade',
    'Luckiest Guy',
    'Press Start 2P',
    'Pirata One',
    'Special Elite',
  ]),
  ...fonts('handwriting', regularFile, ['Comic Relief', 'Caveat', 'Pacifico', 'Comic Neue']),
];

export function findCatalogFont(family: string): CatalogFont | undefined {
  const wanted = family.toLowerCase();
  return FONT_CATALOG.find((font) => font.family.toLowerCase() === wanted);
}

/** Fonts of the catalog always load from its own service, whatever URL a theme gives. */
export const fontCdnUrl = (family: string, fallback?: string): string | undefined =>
  findCatalogFont(family)?.url ?? fallback;

function fonts(category: FontCategory, file: (slug: string) => string, families: readonly string[]): CatalogFont[] {
  if (!SERVICE) return [];
  return families.map((family) => {
    const slug = family.toLowerCase().replaceAll(' ', '-');
    return { family, category, url: `${SERVICE}/fontsource/fonts/${file(slug)}` };
  });
}

function variableFile(slug: string): string {
  return `${slug}:vf@latest/latin-wght-normal.woff2`;
}

function regularFile(slug: string): string {
  return `${slug}@latest/latin-400-normal.woff2`;
}
