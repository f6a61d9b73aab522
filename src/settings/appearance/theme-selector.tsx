import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { BUILTIN_THEME_COLORS } from '#src/shell/theme/builtin-colors.ts';
import { THEME_PRESETS } from '#src/shell/theme/presets.ts';
import { useTheme } from '#src/shell/theme/use-theme.ts';
import { presetOf } from './chosen-theme.ts';
import { SystemThemePreview, ThemePreview, ThemeTile } from './theme-tile.tsx';

const MESSAGES = messageDescriptorMap({
  myThemes: { id: 'themeSelector.myThemes', defaultMessage: 'My themes' },
  customLabel: { id: 'themeSelector.customLabel', defaultMessage: 'Custom' },
  presets: { id: 'themeSelector.presets', defaultMessage: 'Presets' },
  system: { id: 'themeSelector.system', defaultMessage: 'System' },
  light: { id: 'themeSelector.light', defaultMessage: 'Light' },
  dark: { id: 'themeSelector.dark', defaultMessage: 'Dark' },
});

/** The look of the whole program, changed by a press and the same on every device of the account. */
export function ThemeSelector() {
  const { formatMessage } = useAppIntl();
  const { theme, customTheme, setTheme, applyCustomTheme } = useTheme();
  const custom = theme === 'custom' ? customTheme : undefined;
  const activePreset = custom && presetOf(custom);
  return (
    <div className="grid gap-6">
      {custom && !activePreset && (
        <ThemeGroup title={formatMessage(MESSAGES.myThemes)}>
          <ThemeTile
            active
            label={custom.title || formatMessage(MESSAGES.customLabel)}
            preview={<ThemePreview {...custom} />}
            onClick={() => applyCustomTheme(custom)}
          />
        </ThemeGroup>
      )}
      <ThemeGroup title={formatMessage(MESSAGES.presets)}>
        <ThemeTile
          active={theme === 'system'}
          label={formatMessage(MESSAGES.system)}
          preview={<SystemThemePreview />}
          onClick={() => setTheme('system')}
        />
        {(['light', 'dark'] as const).map((mode) => (
          <ThemeTile
            key={mode}
            active={theme === mode}
            label={formatMessage(MESSAGES[mode])}
            preview={<ThemePreview colors={BUILTIN_THEME_COLORS[mode]} />}
            onClick={() => setTheme(mode)}
          />
        ))}
        {Object.entries(THEME_PRESETS).map(([key, { label, emoji, colors }]) => (
          <ThemeTile
            key={key}
            active={key === activePreset}
            label={`${emoji} ${label}`}
            preview={<ThemePreview colors={colors} />}
            onClick={() => applyCustomTheme({ title: label, colors })}
          />
        ))}
      </ThemeGroup>
    </div>
  );
}

const ThemeGroup = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <div>
    <h3 className="caps mb-3">{title}</h3>
    <div className="grid grid-cols-3 gap-3 sm:grid-cols-4 sm:gap-4">{children}</div>
  </div>
);
