import { ImageIcon, X } from 'lucide-react';
import { useRef, useState, type ChangeEvent } from 'react';
import type { ThemeBackground } from '#src/core/config/app-config.ts';
import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useDrawableSrc } from '#src/core/media/use-opened-picture.ts';
import { parseImetaTags } from '#src/core/profiles/imeta.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { MessageImageEditor } from '#src/media/crop/message-image-editor.tsx';
import { ANIMATION_SNIFF_BYTES, isAnimatedImage } from '#src/media/pictures/is-animated-image.ts';
import { useUploadProfileImage } from '#src/media/upload/use-upload-file.ts';
import { cssUrlValue } from '#src/shell/theme/theme-appliers.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const MESSAGES = messageDescriptorMap({
  label: { id: 'themeBackgroundField.label', defaultMessage: 'Background image' },
  upload: { id: 'themeBackgroundField.upload', defaultMessage: 'Upload' },
  replace: { id: 'themeBackgroundField.replace', defaultMessage: 'Replace' },
  fit: { id: 'themeBackgroundField.fit', defaultMessage: 'Background fit' },
  cover: { id: 'themeBackgroundField.cover', defaultMessage: 'Fill' },
  tile: { id: 'themeBackgroundField.tile', defaultMessage: 'Tile' },
  remove: { id: 'themeBackgroundField.remove', defaultMessage: 'Remove background' },
  failed: { id: 'themeBackgroundField.failed', defaultMessage: "Couldn't upload background" },
  failedDescription: { id: 'themeBackgroundField.failedDescription', defaultMessage: 'Upload failed.' },
});

export interface ThemeBackgroundFieldProps {
  readonly value: ThemeBackground | undefined;
  readonly onChange: (background: ThemeBackground | undefined) => void;
  readonly onUploadingChange: (uploading: boolean) => void;
}

/** The background image of a theme. It is cropped before the upload. */
export function ThemeBackgroundField({ value, onChange, onUploadingChange }: ThemeBackgroundFieldProps) {
  const { formatMessage } = useAppIntl();
  const chooser = useRef<HTMLInputElement>(null);
  const [photo, setPhoto] = useState<File>();
  const shown = useDrawableSrc(useProxiedMediaUrl(value?.url));
  const { upload, isPending } = useUploadProfileImage();
  const mode = value?.mode ?? 'cover';

  const store = async (file: File) => {
    onUploadingChange(true);
    try {
      const { url, imeta } = await upload(file);
      const { mime, dim } = parseImetaTags([imeta]).get(url) ?? {};
      onChange({ url, mode, ...(mime && { mimeType: mime }), ...(dim && { dimensions: dim }) });
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.failed),
        description: (error as Error).message || formatMessage(MESSAGES.failedDescription),
      });
    }
    onUploadingChange(false);
  };
  const takeFile = async ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    const [file] = currentTarget.files ?? [];
    currentTarget.value = '';
    if (!file) return;
    if (await isUncuttable(file)) await store(file);
    else setPhoto(file);
  };

  return (
    <div role="group" aria-label={formatMessage(MESSAGES.label)} className="grid gap-1.5">
      <span aria-hidden className="font-medium">
        {formatMessage(MESSAGES.label)}
      </span>
      <div className="flex items-center gap-2">
        <span
          aria-hidden
          className="grid size-11 flex-none place-items-center rounded-md bg-wash-2 bg-cover bg-center text-muted-foreground"
          style={shown ? { backgroundImage: cssUrlValue(shown) } : undefined}
        >
          {!shown && <ImageIcon className="size-4.5" />}
        </span>
        <Button busy={isPending} onClick={() => chooser.current?.click()}>
          {formatMessage(value ? MESSAGES.replace : MESSAGES.upload)}
        </Button>
        {value && (
          <>
            <Select value={mode} onValueChange={(next) => onChange({ ...value, mode: next as 'cover' | 'tile' })}>
              <SelectTrigger aria-label={formatMessage(MESSAGES.fit)} className="min-w-0 flex-1">
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                <SelectItem value="cover">{formatMessage(MESSAGES.cover)}</SelectItem>
                <SelectItem value="tile">{formatMessage(MESSAGES.tile)}</SelectItem>
              </SelectContent>
            </Select>
            <IconButton label={formatMessage(MESSAGES.remove)} onClick={() => onChange(undefined)}>
              <X />
            </IconButton>
          </>
        )}
      </div>
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        aria-label={formatMessage(MESSAGES.label)}
        hidden
        onChange={(event) => void takeFile(event)}
      />
      {photo && (
        <MessageImageEditor
          source={photo}
          onCancel={() => setPhoto(undefined)}
          onConfirm={(edited) => {
            setPhoto(undefined);
            void store(edited);
          }}
        />
      )}
    </div>
  );
}

/** Whether cropping would lose the animation. The editor keeps it only for GIFs. */
async function isUncuttable(file: File): Promise<boolean> {
  if (file.type === 'image/gif') return false;
  return isAnimatedImage(file.type, new Uint8Array(await file.slice(0, ANIMATION_SNIFF_BYTES).arrayBuffer()));
}
