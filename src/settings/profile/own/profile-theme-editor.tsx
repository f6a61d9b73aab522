import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { finishDraft } from '#src/personal/themes/finish-draft.ts';
import { ThemeDialog } from '#src/personal/themes/theme-dialog.tsx';
import type { ThemeDefinition } from '#src/personal/themes/theme-event.ts';
import { draftOf } from '#src/personal/themes/theme-fields.tsx';
import { DEFAULT_CUSTOM_THEME_COLORS } from '#src/shell/theme/presets.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogFooter } from '#src/shell/ui/overlays/dialog.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { usePublishProfileTheme } from '../data/profile-theme.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'profileThemeEditor.title', defaultMessage: 'Profile theme' },
  description: {
    id: 'profileThemeEditor.description',
    defaultMessage: 'Anyone viewing your profile sees it in these colors, fonts, and background. Published publicly.',
  },
  save: { id: 'profileThemeEditor.save', defaultMessage: 'Save theme' },
  saved: { id: 'profileThemeEditor.saved', defaultMessage: 'Profile theme saved' },
  saveFailed: { id: 'profileThemeEditor.saveFailed', defaultMessage: "Couldn't save theme" },
  remove: { id: 'profileThemeEditor.remove', defaultMessage: 'Remove theme' },
  removed: { id: 'profileThemeEditor.removed', defaultMessage: 'Profile theme removed' },
  removeFailed: { id: 'profileThemeEditor.removeFailed', defaultMessage: "Couldn't remove theme" },
  publishFailed: { id: 'profileThemeEditor.publishFailed', defaultMessage: 'Publishing failed.' },
  untitled: { id: 'themeEvent.untitled', defaultMessage: 'Untitled theme' },
});

interface ProfileThemeEditorProps {
  readonly current: ThemeDefinition | undefined;
  readonly onClose: () => void;
}

/** Edits the theme of the account's own profile. Open while it is mounted. */
export function ProfileThemeEditor({ current, onClose }: ProfileThemeEditorProps) {
  const { formatMessage } = useAppIntl();
  const { publish, isPending } = usePublishProfileTheme();
  const [draft, setDraft] = useState(() => {
    const start = draftOf(current, DEFAULT_CUSTOM_THEME_COLORS);
    return start.title === formatMessage(MESSAGES.untitled) ? { ...start, title: '' } : start;
  });
  const [uploading, setUploading] = useState(false);

  const change = async (theme: Parameters<typeof publish>[0]) => {
    try {
      await publish(theme);
      toast({ title: formatMessage(theme ? MESSAGES.saved : MESSAGES.removed) });
      onClose();
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(theme ? MESSAGES.saveFailed : MESSAGES.removeFailed),
        description: (error as Error).message || formatMessage(MESSAGES.publishFailed),
      });
    }
  };
  return (
    <ThemeDialog
      title={formatMessage(MESSAGES.title)}
      description={formatMessage(MESSAGES.description)}
      theme={draft}
      onChange={setDraft}
      onUploadingChange={setUploading}
      onClose={onClose}
    >
      <ChromeDialogFooter>
        {current && (
          <Button variant="ghost" disabled={isPending} onClick={() => void change(undefined)}>
            {formatMessage(MESSAGES.remove)}
          </Button>
        )}
        <Button
          variant="primary"
          busy={isPending}
          disabled={uploading}
          onClick={() => void change({ ...finishDraft(draft, current), description: current?.description })}
        >
          {formatMessage(MESSAGES.save)}
        </Button>
      </ChromeDialogFooter>
    </ThemeDialog>
  );
}
