import { Check, Pencil, Save } from 'lucide-react';
import { useState, type CSSProperties } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { themePaletteCssVars } from '#src/shell/theme/palette.ts';
import { startThemePreview } from '#src/shell/theme/theme-preview.ts';
import { useTheme } from '#src/shell/theme/use-theme.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import { SharedCard } from '../links/shared-card.tsx';
import { customThemeFrom, parseThemeEvent, sourceForTaker, type ThemeDefinition } from './theme-event.ts';
import { themeSignature } from './theme-signature.ts';
import { useThemeLibrary, useUserThemes } from './use-theme-library.ts';

const MESSAGES = messageDescriptorMap({
  theme: { id: 'themeDiscoverCard.theme', defaultMessage: 'Theme' },
  applied: { id: 'themeDiscoverCard.applied', defaultMessage: 'Applied' },
  tryIt: { id: 'themeDiscoverCard.try', defaultMessage: 'Try this theme' },
  edit: { id: 'themeCreatorDialog.editTitle', defaultMessage: 'Edit theme' },
  save: { id: 'themeSelector.saveToMyThemes', defaultMessage: 'Save to my themes' },
  inLibrary: { id: 'themeDiscoverCard.inLibrary', defaultMessage: 'In your themes' },
  copyLink: { id: 'themeCreatorDialog.copyLink', defaultMessage: 'Copy theme link' },
  saved: { id: 'themeDiscoverCard.saved', defaultMessage: 'Saved to your themes' },
  saveFailed: { id: 'themeCreatorDialog.saveFailed', defaultMessage: "Couldn't save theme" },
  publishingFailed: { id: 'themeCreatorDialog.publishingFailed', defaultMessage: 'Publishing failed.' },
});

const ThemeCreatorDialog = lazyPart(
  'elsewhere',
  async () => (await import('./theme-creator-dialog.tsx')).ThemeCreatorDialog,
);

/** A shared theme, which users can try and save. Renders nothing if the event isn't a theme. */
export function ThemeCard({ event }: { readonly event: Rumor }) {
  const theme = parseThemeEvent(event);
  return theme && <KnownThemeCard event={event} theme={theme} />;
}

function KnownThemeCard({ event, theme }: { readonly event: Rumor; readonly theme: ThemeDefinition }) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const current = useTheme();
  const { data: library = [] } = useUserThemes();
  const { publishTheme, isPending } = useThemeLibrary();
  const [isEditing, setIsEditing] = useState(false);
  const isHeld = useMediaHostHold(event.pubkey, undefined);
  const picture = useProxiedMediaUrl(theme.background?.url);
  const source = sourceForTaker(event, theme, user?.pubkey);
  const custom = customThemeFrom(theme, source);
  const isOwn = user?.pubkey === event.pubkey;
  const isKept = library.some(
    (saved) => saved.source?.pubkey === source.pubkey && saved.source.identifier === source.identifier,
  );
  const worn = current.theme === 'custom' ? current.customTheme : undefined;
  const isApplied = worn !== undefined && withoutFont(worn) === withoutFont(theme);

  const save = async () => {
    try {
      await publishTheme({ ...custom, description: theme.description });
      toast({ title: formatMessage(MESSAGES.saved), description: theme.title });
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.saveFailed),
        description: (error as Error).message || formatMessage(MESSAGES.publishingFailed),
      });
    }
  };

  return (
    <SharedCard
      event={event}
      title={theme.title}
      tag={formatMessage(isApplied ? MESSAGES.applied : MESSAGES.theme)}
      description={theme.description}
      author={source.pubkey}
      copyLabel={formatMessage(MESSAGES.copyLink)}
      actions={
        <>
          <Button size="small" disabled={isApplied} className="me-auto" onClick={() => startThemePreview(custom)}>
            {formatMessage(isApplied ? MESSAGES.applied : MESSAGES.tryIt)}
          </Button>
          {isOwn && (
            <IconButton label={formatMessage(MESSAGES.edit)} onClick={() => setIsEditing(true)}>
              <Pencil />
            </IconButton>
          )}
          {user && !isOwn && (
            <IconButton
              label={formatMessage(isKept ? MESSAGES.inLibrary : MESSAGES.save)}
              disabled={isKept || isPending}
              onClick={() => void save()}
            >
              {isKept ? <Check /> : <Save />}
            </IconButton>
          )}
          {isEditing && (
            <AskedPart onFailure={() => setIsEditing(false)}>
              <ThemeCreatorDialog editing={{ ...theme, event }} inUse={isApplied} onClose={() => setIsEditing(false)} />
            </AskedPart>
          )}
        </>
      }
    >
      <div
        aria-hidden
        className="in-theme absolute inset-0 flex items-center gap-2 bg-background px-3"
        style={themePaletteCssVars(theme.colors) as CSSProperties}
      >
        {picture && !isHeld(picture) && (
          <PlainImage
            src={picture}
            alt=""
            loading="lazy"
            className="absolute inset-0 size-full object-cover opacity-50"
          />
        )}
        <span className="relative size-7 rounded-full bg-primary" />
        <span className="relative size-7 rounded-full bg-secondary" />
        <span className="relative h-2 flex-1 rounded-full bg-muted" />
        <span className="relative cut bg-primary px-2 py-1 font-semibold text-primary-foreground">Aa</span>
      </div>
    </SharedCard>
  );
}

const withoutFont = ({ colors, background }: CustomTheme): string =>
  themeSignature({ colors, ...(background && { background }) });
