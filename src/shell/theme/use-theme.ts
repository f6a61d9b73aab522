import type { AppConfig, CustomTheme } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { paintTheme, type ThemeChoice } from './document-theme.ts';
import { emitThemeEdit } from './theme-edits.ts';

export function useTheme() {
  const settings = useAppContext();
  const { theme, customTheme } = settings.config;

  const choose = (choice: ThemeChoice) => {
    paintTheme(choice);
    settings.updateConfig((current) => ({ ...current, ...choice }));
    emitThemeEdit(choice);
  };
  return {
    theme,
    customTheme,
    /** The custom theme stays for the next time it is wanted. */
    setTheme: (next: AppConfig['theme']) => choose({ theme: next, ...(customTheme && { customTheme }) }),
    applyCustomTheme: (next: CustomTheme) => choose({ theme: 'custom', customTheme: next }),
  };
}
