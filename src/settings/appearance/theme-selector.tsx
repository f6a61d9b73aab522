import { Pencil, Save } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { customThemeFrom } from '#src/personal/themes/theme-event.ts';
import { useUserThemes } from '#src/personal/themes/use-theme-library.ts';
import type { UserTheme } from '#src/personal/themes/user-themes.ts';
import { BUILTIN_THEME_COLORS } from '#src/shell/theme/builtin-colors.ts';
import { THEME_PRESETS } from '#src/shell/theme/presets.ts';
import { useTheme } from '#src/shell/theme/use-theme.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { libraryThemeOf, presetOf } from './chosen-theme.ts';
import { ThemeCredit } from './theme-credit.tsx';
import { NewThemeTile, SystemThemePreview, ThemePreview, ThemeTile } from './theme-tile.tsx';

const ThemeCreatorDialog = lazyPart(
  'elsewhere',
  async () => (await import('#src/personal/themes/theme-creator-dialog.tsx')).ThemeCreatorDialog,
);
const LocalThemeDialog = lazyPart(
  'elsewhere',
  async () => (await import('#src/personal/themes/local-theme-dialog.tsx')).LocalThemeDialog,
);

const MESSAGES = messageDescriptorMap({
  myThemes: { id: 'themeSelector.myThemes', defaultMessage: 'My themes' },
  customLabel: { id: 'themeSelector.customLabel', defaultMessage: 'Custom' },
  newTheme: { id: 'themeSelector.newTheme', defaultMessage: 'New theme' },
  save: { id: 'themeSelector.saveToMyThemes', defaultMessage: 'Save to my themes' },
  edit: { id: 'themeSelector.editLabel', defaultMessage: 'Edit {label}' },
  loading: { id: 'themeSelector.loadingThemes', defaultMessage: 'Loading your themes…' },
  presets: { id: 'themeSelector.presets', defaultMessage: 'Presets' },
  system: { id: 'themeSelector.system', defaultMessage: 'System' },
  light: { id: 'themeSelector.light', defaultMessage: 'Light' },
  dark: { id: 'themeSelector.dark', defaultMessage: 'Dark' },
});

/**
 * What the user is creating: a new theme, a copy of the current one (`initial`), or a new version of their own
 * (`editing`).
 */
interface Making {
  readonly initial?: CustomTheme | undefined;
  readonly editing?: UserTheme;
}

/** The theme of the whole app. It changes immediately, and is synchronised between the account's devices. */
export function ThemeSelector() {
  const { formatMessage } = useAppIntl();
  const { theme, customTheme, setTheme, applyCustomTheme } = useTheme();
  const isSignedIn = useCurrentUser().user !== undefined;
  const { data: library = [], isLoading } = useUserThemes();
  const [making, setMaking] = useState<Making>();
  const custom = theme === 'custom' ? customTheme : undefined;
  const activePreset = custom && presetOf(custom);
  const activeOwn = custom && !activePreset ? libraryThemeOf(custom, library) : undefined;
  const unsaved = activePreset || activeOwn || isLoading ? undefined : custom;
  const Dialog = isSignedIn ? ThemeCreatorDialog : LocalThemeDialog;
  const closeDialog = () => setMaking(undefined);
  const unsavedLabel = unsaved?.title || formatMessage(MESSAGES.customLabel);

  return (
    <div className="grid gap-6">
      <ThemeGroup title={formatMessage(MESSAGES.myThemes)}>
        {unsaved && (
          <ThemeTile
            active
            label={unsavedLabel}
            note={<ThemeCredit source={unsaved.source} unsaved={isSignedIn} />}
            preview={<ThemePreview {...unsaved} />}
            onClick={() => applyCustomTheme(unsaved)}
            action={{
              icon: isSignedIn ? <Save /> : <Pencil />,
              label: formatMessage(isSignedIn ? MESSAGES.save : MESSAGES.edit, { label: unsavedLabel }),
              onClick: () => setMaking({ initial: unsaved }),
            }}
          />
        )}
        {library.map((saved) => (
          <ThemeTile
            key={saved.event.id}
            active={saved === activeOwn}
            label={saved.title}
            note={saved.source && <ThemeCredit source={saved.source} />}
            preview={<ThemePreview {...saved} />}
            onClick={() => applyCustomTheme(customThemeFrom(saved))}
            action={{
              icon: <Pencil />,
              label: formatMessage(MESSAGES.edit, { label: saved.title }),
              onClick: () => setMaking({ editing: saved }),
            }}
          />
        ))}
        <NewThemeTile
          {...wayTo(Dialog)}
          label={formatMessage(MESSAGES.newTheme)}
          onClick={() => setMaking(isSignedIn ? {} : { initial: unsaved })}
        />
        {isLoading && (
          <p role="status" className="col-span-full text-sm text-muted-foreground">
            {formatMessage(MESSAGES.loading)}
          </p>
        )}
      </ThemeGroup>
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
      {making && (
        <AskedPart onFailure={closeDialog}>
          <Dialog
            {...making}
            inUse={making.editing !== undefined && making.editing === activeOwn}
            onClose={closeDialog}
          />
        </AskedPart>
      )}
    </div>
  );
}

const ThemeGroup = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <div>
    <h3 className="caps mb-3">{title}</h3>
    <div className="grid grid-cols-3 gap-3 sm:grid-cols-4 sm:gap-4">{children}</div>
  </div>
);
