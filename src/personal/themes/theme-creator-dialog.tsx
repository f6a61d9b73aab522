import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DEFAULT_CUSTOM_THEME_COLORS } from '#src/shell/theme/presets.ts';
import { useTheme } from '#src/shell/theme/use-theme.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useCopyEventLink } from '../links/use-copy-event-link.ts';
import { finishDraft } from './finish-draft.ts';
import { ThemeDialog } from './theme-dialog.tsx';
import { draftOf } from './theme-fields.tsx';
import { useThemeLibrary } from './use-theme-library.ts';
import type { UserTheme } from './user-themes.ts';

const MESSAGES = messageDescriptorMap({
  edit: { id: 'themeCreatorDialog.editTitle', defaultMessage: 'Edit theme' },
  create: { id: 'themeCreatorDialog.createTitle', defaultMessage: 'Create theme' },
  newTheme: { id: 'themeSelector.newTheme', defaultMessage: 'New theme' },
  intro: {
    id: 'themeCreatorDialog.intro',
    defaultMessage: 'Pick three colors, a font and a background. Every other shade is derived from the colors.',
  },
  apply: { id: 'themeCreatorDialog.apply', defaultMessage: 'Apply as my theme' },
  save: { id: 'themeCreatorDialog.save', defaultMessage: 'Save changes' },
  publish: { id: 'themeCreatorDialog.publish', defaultMessage: 'Publish theme' },
  publishing: { id: 'themeCreatorDialog.publishing', defaultMessage: 'Publishing…' },
  uploading: { id: 'themeCreatorDialog.uploading', defaultMessage: 'Uploading background…' },
  publicHint: {
    id: 'themeCreatorDialog.publicHint',
    defaultMessage: 'Anyone will be able to find and apply this theme.',
  },
  giveName: { id: 'themeCreatorDialog.giveName', defaultMessage: 'Give the theme a name.' },
  saveFailed: { id: 'themeCreatorDialog.saveFailed', defaultMessage: "Couldn't save theme" },
  publishFailed: { id: 'themeCreatorDialog.publishFailed', defaultMessage: "Couldn't publish theme" },
  publishingFailed: { id: 'themeCreatorDialog.publishingFailed', defaultMessage: 'Publishing failed.' },
  saved: { id: 'themeCreatorDialog.saved', defaultMessage: 'Theme saved' },
  published: { id: 'themeCreatorDialog.published', defaultMessage: 'Theme published' },
  publishedDescription: {
    id: 'themeCreatorDialog.publishedDescription',
    defaultMessage:
      '{title}{applied, select, true {, applied as your theme} other {}}{syncing, select, true { (syncing when the network is back)} other {}}',
  },
  copyThemeLink: { id: 'themeCreatorDialog.copyLink', defaultMessage: 'Copy theme link' },
  delete: { id: 'themeCreatorDialog.delete', defaultMessage: 'Delete theme' },
  deleteQuestion: { id: 'themeCreatorDialog.deleteQuestion', defaultMessage: 'Delete “{title}”?' },
  deleteDescription: {
    id: 'themeCreatorDialog.deleteDescription',
    defaultMessage: "It's removed from your themes and from Discover. Anyone already using it keeps their copy.",
  },
  deleted: { id: 'themeCreatorDialog.deleted', defaultMessage: 'Theme deleted' },
  deleteFailed: { id: 'themeCreatorDialog.deleteFailed', defaultMessage: "Couldn't delete theme" },
});

export interface ThemeCreatorDialogProps {
  /** One of the account's own themes. */
  readonly editing?: UserTheme | undefined;
  /** The starting point of a new theme. */
  readonly initial?: CustomTheme | undefined;
  /** Whether the edited theme is currently applied. */
  readonly inUse?: boolean;
  readonly onClose: () => void;
}

/** Creates or edits a theme that others can find. Open while it is mounted. */
export function ThemeCreatorDialog({ editing, initial, inUse = false, onClose }: ThemeCreatorDialogProps) {
  const { formatMessage } = useAppIntl();
  const { applyCustomTheme } = useTheme();
  const { publishTheme, isPending } = useThemeLibrary();
  const linkOf = useCopyEventLink();
  const base = editing ?? initial;
  const [draft, setDraft] = useState(() => draftOf(base, DEFAULT_CUSTOM_THEME_COLORS));
  const [uploading, setUploading] = useState(false);
  const [applies, setApplies] = useState(!editing || inUse);
  const [isDeleting, setIsDeleting] = useState(false);
  const isNamed = draft.title.trim() !== '';

  const publish = async () => {
    const theme = finishDraft(draft, base);
    const title = theme.title ?? '';
    try {
      const { event, queued } = await publishTheme({ ...theme, description: editing?.description }, editing);
      if (applies) applyCustomTheme(theme);
      const copyLink = linkOf(event);
      toast({
        title: formatMessage(editing ? MESSAGES.saved : MESSAGES.published),
        description: formatMessage(MESSAGES.publishedDescription, {
          title,
          applied: String(applies),
          syncing: String(queued),
        }),
        ...(copyLink && {
          action: (
            <ToastAction altText={formatMessage(MESSAGES.copyThemeLink)} onClick={() => void copyLink()}>
              {formatMessage(COMMON_MESSAGES.copyLink)}
            </ToastAction>
          ),
        }),
      });
      onClose();
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(editing ? MESSAGES.saveFailed : MESSAGES.publishFailed),
        description: (error as Error).message || formatMessage(MESSAGES.publishingFailed),
      });
    }
  };
  const hint = () => {
    if (isPending) return MESSAGES.publishing;
    if (uploading) return MESSAGES.uploading;
    return isNamed ? MESSAGES.publicHint : MESSAGES.giveName;
  };

  return (
    <ThemeDialog
      title={formatMessage(editing ? MESSAGES.edit : MESSAGES.newTheme)}
      label={formatMessage(editing ? MESSAGES.edit : MESSAGES.create)}
      description={formatMessage(MESSAGES.intro)}
      theme={draft}
      onChange={setDraft}
      onUploadingChange={setUploading}
      onClose={onClose}
    >
      <label className="flex items-center gap-2.5 font-medium">
        <Checkbox checked={applies} onCheckedChange={(checked) => setApplies(checked === true)} />
        {formatMessage(MESSAGES.apply)}
      </label>
      <div className="grid gap-2">
        <Button variant="primary" busy={isPending} disabled={!isNamed || uploading} onClick={() => void publish()}>
          {formatMessage(editing ? MESSAGES.save : MESSAGES.publish)}
        </Button>
        <p role="status" className="text-center text-sm text-muted-foreground">
          {formatMessage(hint())}
        </p>
        {editing && (
          <Button
            variant="ghost"
            icon={<Trash2 />}
            className="text-destructive"
            disabled={isPending || uploading}
            onClick={() => setIsDeleting(true)}
          >
            {formatMessage(MESSAGES.delete)}
          </Button>
        )}
      </div>
      {editing && isDeleting && (
        <DeleteThemeDialog theme={editing} onCancel={() => setIsDeleting(false)} onDeleted={onClose} />
      )}
    </ThemeDialog>
  );
}

interface DeleteThemeDialogProps {
  readonly theme: UserTheme;
  readonly onCancel: () => void;
  readonly onDeleted: () => void;
}

/** Users who have applied the theme keep it. */
function DeleteThemeDialog({ theme, onCancel, onDeleted }: DeleteThemeDialogProps) {
  const { formatMessage } = useAppIntl();
  const { deleteTheme, isPending } = useThemeLibrary();
  const remove = async () => {
    try {
      await deleteTheme(theme);
      toast({ title: formatMessage(MESSAGES.deleted), description: theme.title });
      onDeleted();
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.deleteFailed),
        description: (error as Error).message || formatMessage(MESSAGES.publishingFailed),
      });
    }
  };
  return (
    <ConfirmDialog
      tone="destructive"
      icon={<Trash2 />}
      title={formatMessage(MESSAGES.deleteQuestion, { title: theme.title })}
      description={formatMessage(MESSAGES.deleteDescription)}
      confirmLabel={formatMessage(COMMON_MESSAGES.delete)}
      busy={isPending}
      onCancel={onCancel}
      onConfirm={() => void remove()}
    />
  );
}
