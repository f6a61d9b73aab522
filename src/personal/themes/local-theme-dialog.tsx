import { useState } from 'react';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DEFAULT_CUSTOM_THEME_COLORS } from '#src/shell/theme/presets.ts';
import { useTheme } from '#src/shell/theme/use-theme.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogFooter } from '#src/shell/ui/overlays/dialog.tsx';
import { finishDraft } from './finish-draft.ts';
import { ThemeDialog } from './theme-dialog.tsx';
import { draftOf } from './theme-fields.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'themeSelector.builder.dialogTitle', defaultMessage: 'Custom theme' },
  description: {
    id: 'themeSelector.builder.localDescription',
    defaultMessage: 'Kept on this device. Log in to save themes to your library and share them.',
  },
  untitled: { id: 'themeSelector.customLabel', defaultMessage: 'Custom' },
  apply: { id: 'themeSelector.builder.apply', defaultMessage: 'Apply theme' },
});

export interface LocalThemeDialogProps {
  readonly initial?: CustomTheme | undefined;
  readonly onClose: () => void;
}

/** For users without an account. Open while it is mounted. */
export function LocalThemeDialog({ initial, onClose }: LocalThemeDialogProps) {
  const { formatMessage } = useAppIntl();
  const { applyCustomTheme } = useTheme();
  const [draft, setDraft] = useState(() => draftOf(initial, DEFAULT_CUSTOM_THEME_COLORS));
  const [uploading, setUploading] = useState(false);
  const apply = () => {
    const theme = finishDraft(draft, initial);
    applyCustomTheme({ ...theme, title: theme.title || formatMessage(MESSAGES.untitled) });
    onClose();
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
        <Button variant="ghost" onClick={onClose}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button variant="primary" disabled={uploading} onClick={apply}>
          {formatMessage(MESSAGES.apply)}
        </Button>
      </ChromeDialogFooter>
    </ThemeDialog>
  );
}
