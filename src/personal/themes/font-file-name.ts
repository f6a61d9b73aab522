export const FONT_FILE_ENDING = /\.(woff2|woff|ttf|otf)$/i;
const STYLE = /[-_\s]?(?:Regular|Bold|Italic|Light|Medium|SemiBold|ExtraBold|Thin|Black|Variable|VF)$/i;

/** "my_font_Regular.ttf" becomes "my font". */
export function fontFamilyFromFileName(name: string): string {
  const whole = name.replace(FONT_FILE_ENDING, '');
  return whole.replace(STYLE, '').replaceAll(/[-_]/g, ' ').trim() || whole;
}
