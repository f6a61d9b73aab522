import type { CustomTheme, ThemeFont } from '#src/core/config/app-config.ts';
import { ownFontChoice } from '#src/shell/theme/theme-fonts.ts';
import type { ThemeDraft } from './theme-fields.tsx';

/**
 * Creates a theme from a form. If it looks the same as the theme that the form started with, it credits that theme's
 * author. A changed theme is the user's own, and leaves out font files that the other author has uploaded.
 */
export function finishDraft({ title, ...look }: ThemeDraft, base: CustomTheme | undefined): CustomTheme {
  const isSame = base !== undefined && lookOf(look) === lookOf(base);
  const fontOf = (font: ThemeFont | undefined) => (font && base && !isSame ? ownFontChoice(font, base) : font);
  const [font, titleFont] = [fontOf(look.font), fontOf(look.titleFont)];
  return {
    title: title.trim(),
    colors: look.colors,
    ...(font && { font }),
    ...(titleFont && { titleFont }),
    ...(look.background && { background: look.background }),
    ...(isSame && base.source && { source: base.source }),
  };
}

const lookOf = ({ colors, background, font, titleFont }: Omit<ThemeDraft, 'title'> | CustomTheme): string =>
  JSON.stringify([colors, background, font, titleFont]);
