import type { CustomTheme } from '#src/core/config/app-config.ts';
import { hslToHex } from '#src/shell/theme/colors.ts';
import { fontCdnUrl } from '#src/shell/theme/font-catalog.ts';

/**
 * Two themes with the same signature look alike, whatever they are called. Published ones come back with colours as hex
 * digits can say them, and with the address of each font.
 */
export const themeSignature = ({ colors, background, font }: CustomTheme): string =>
  JSON.stringify([
    [colors.background, colors.text, colors.primary].map(hslToHex),
    background?.url ?? '',
    font?.family ?? '',
    (font && fontCdnUrl(font.family, font.url)) ?? '',
  ]);
