import type { CustomTheme } from '#src/core/config/app-config.ts';
import { hslToHex } from '#src/shell/theme/colors.ts';
import { fontCdnUrl } from '#src/shell/theme/font-catalog.ts';

/**
 * Themes with the same signature look the same, whatever their names are. It uses hex colours and font URLs, because
 * published themes come back with these.
 */
export const themeSignature = ({ colors, background, font }: CustomTheme): string =>
  JSON.stringify([
    [colors.background, colors.text, colors.primary].map(hslToHex),
    background?.url ?? '',
    font?.family ?? '',
    (font && fontCdnUrl(font.family, font.url)) ?? '',
  ]);
