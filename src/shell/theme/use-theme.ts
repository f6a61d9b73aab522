import type { AppConfig, CustomTheme } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { paintTheme, type ThemeChoice } from './document-theme.ts';
import { emitThemeEdit } from './theme-edits.ts';

export function useTheme() {
  const { updateConfig } = useAppContext();
  const { theme, customTheme } = useSettings(['theme', 'customTheme']);

  const choose = (choice: ThemeChoice) => {
    paintTheme(choice);
    updateConfig((current) => ({ ...current, ...choice }));
    emitThemeEdit(choice);
  };
  return {
    theme,
    customTheme,
    /** Keeps the custom theme, so that the user can return to it. */
    setTheme: (next: AppConfig['theme']) => choose({ theme: next, ...(customTheme && { customTheme }) }),
    applyCustomTheme: (next: CustomTheme) => choose({ theme: 'custom', customTheme: next }),
  };
}
