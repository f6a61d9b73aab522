import { Palette } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useLocation } from '#src/shell/routes/router.tsx';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '../ui/inputs/button.tsx';
import { useDisplayName } from '../ui/people/display-name.ts';
import { useKnownProfile } from '../ui/people/people-context.ts';
import { UserName } from '../ui/people/user-name.tsx';
import { Switch } from '../ui/inputs/switch.tsx';
import { ToastAction } from '../ui/toasts/toast-action.tsx';
import { toast } from '../ui/toasts/toast.ts';
import { clearThemePreview, useThemePreview } from './theme-preview.ts';
import { useTheme } from './use-theme.ts';

const MESSAGES = {
  region: { id: 'themePreviewBar.region', defaultMessage: 'Theme preview' },
  previewing: { id: 'themePreviewBar.previewing', defaultMessage: 'Previewing {title}' },
  untitled: { id: 'themePreviewBar.untitled', defaultMessage: 'Untitled theme' },
  byAuthor: { id: 'themePreviewBar.byAuthor', defaultMessage: 'by {author}' },
  titleByAuthor: { id: 'themePreviewBar.titleByAuthor', defaultMessage: '{title} by {author}' },
  keepBackground: { id: 'themePreviewBar.keepBackground', defaultMessage: 'Keep my own copy of the background' },
  adopt: { id: 'themePreviewBar.useTheme', defaultMessage: 'Use this theme' },
  copyFailed: { id: 'themePreviewBar.copyFailed.title', defaultMessage: "Couldn't copy the background" },
  stillLinked: {
    id: 'themePreviewBar.copyFailed.description',
    defaultMessage: "The theme still links to its creator's copy.",
  },
  applied: { id: 'themePreviewBar.applied', defaultMessage: 'Theme applied' },
  undo: { id: 'themePreviewBar.undo', defaultMessage: 'Undo' },
  undoAlt: { id: 'themePreviewBar.undoAlt', defaultMessage: 'Undo theme change' },
};

export interface ThemePreviewBarProps {
  /** The signed-in account. */
  readonly self: string | undefined;
  /** Copies a file to the account's media servers and resolves to its new URL. */
  readonly copyMedia: (url: string) => Promise<string>;
}

/** The bar below the page while a theme is previewed. Escape and navigation end the preview. */
export function ThemePreviewBar(props: ThemePreviewBarProps) {
  const preview = useThemePreview();
  const { pathname } = useLocation();
  useEffect(() => clearThemePreview, [pathname]);
  return preview && <PreviewBar key={preview.config.colors.background} theme={preview.config} {...props} />;
}

interface PreviewBarProps extends ThemePreviewBarProps {
  readonly theme: CustomTheme;
}

function PreviewBar({ theme, self, copyMedia }: PreviewBarProps) {
  const { formatMessage } = useAppIntl();
  const current = useTheme();
  const [keepBackground, setKeepBackground] = useState(true);
  const [copying, setCopying] = useState(false);
  /** Escape also cancels "Use this theme" while its background image is being copied. */
  const isTakenBack = useRef(false);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      isTakenBack.current = true;
      clearThemePreview();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);

  const source = theme.source?.pubkey === self ? undefined : theme.source;
  const author = useDisplayName(source?.pubkey, useKnownProfile(source?.pubkey).metadata);
  const title = theme.title || formatMessage(MESSAGES.untitled);
  const mayCopy = Boolean(self && source && theme.background);

  const undo = () => {
    if (current.theme === 'custom' && current.customTheme) current.applyCustomTheme(current.customTheme);
    else current.setTheme(current.theme);
  };
  const copyBackground = async ({ background }: CustomTheme) => {
    if (!background) return undefined;
    try {
      return { ...background, url: await copyMedia(background.url) };
    } catch (error) {
      const reason = error instanceof Error ? error.message : '';
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.copyFailed),
        description: reason || formatMessage(MESSAGES.stillLinked),
      });
      return background;
    }
  };
  const adopt = async () => {
    setCopying(true);
    const background = mayCopy && keepBackground ? await copyBackground(theme) : theme.background;
    if (isTakenBack.current) return;
    const { source: _, ...rest } = theme;
    current.applyCustomTheme({ ...rest, ...(background && { background }), ...(source && { source }) });
    clearThemePreview();
    toast({
      title: formatMessage(MESSAGES.applied),
      description: source ? formatMessage(MESSAGES.titleByAuthor, { title, author }) : title,
      action: (
        <ToastAction altText={formatMessage(MESSAGES.undoAlt)} onClick={undo}>
          {formatMessage(MESSAGES.undo)}
        </ToastAction>
      ),
    });
  };

  return (
    <section
      aria-label={formatMessage(MESSAGES.region)}
      className="lift fixed inset-x-4 bottom-[calc(env(safe-area-inset-bottom)+1rem)] z-100 mx-auto max-w-md"
    >
      <div className="cut frame grid gap-3 bg-popover p-4 [--cut:0.5rem]">
        <div className="flex items-center gap-3">
          <Palette aria-hidden />
          <p className="min-w-0 flex-1">
            <span className="block truncate font-semibold">{formatMessage(MESSAGES.previewing, { title })}</span>
            {source && (
              <span className="block truncate text-sm text-muted-foreground">
                {formatMessage(MESSAGES.byAuthor, { author: <UserName pubkey={source.pubkey} name={author} /> })}
              </span>
            )}
          </p>
        </div>
        {mayCopy && (
          <label className="flex items-center justify-between gap-3 text-sm">
            {formatMessage(MESSAGES.keepBackground)}
            <Switch checked={keepBackground} onCheckedChange={setKeepBackground} disabled={copying} />
          </label>
        )}
        <div className="grid grid-cols-2 gap-2">
          <Button variant="ghost" disabled={copying} onClick={clearThemePreview}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          <Button variant="primary" busy={copying} onClick={() => void adopt()}>
            {formatMessage(MESSAGES.adopt)}
          </Button>
        </div>
      </div>
    </section>
  );
}
