import { useMutation } from '@tanstack/react-query';
import { useId, useRef, type ChangeEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { ThemeFont } from '#src/core/config/app-config.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { blossomErrorReason } from '#src/media/upload/refusals.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { findCatalogFont, FONT_CATALOG } from '#src/shell/theme/font-catalog.ts';
import { themeFontFamilyCss } from '#src/shell/theme/theme-fonts.ts';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from '#src/shell/ui/inputs/select.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { FONT_FILE_ENDING, fontFamilyFromFileName } from './font-file-name.ts';

const MESSAGES = messageDescriptorMap({
  upload: { id: 'themeFontFields.upload', defaultMessage: 'Upload a font…' },
  uploading: { id: 'themeFontFields.uploading', defaultMessage: 'Uploading…' },
  noFont: { id: 'themeFontFields.noFont', defaultMessage: "That isn't a font file" },
  noFontDescription: {
    id: 'themeFontFields.noFontDescription',
    defaultMessage: 'Choose a .woff2, .woff, .ttf or .otf file.',
  },
  uploadFailed: { id: 'themeFontFields.uploadFailed', defaultMessage: "Couldn't upload the font" },
});

const CATEGORIES = messageDescriptorMap({
  sans: { id: 'themeFontFields.sans', defaultMessage: 'Sans serif' },
  serif: { id: 'themeFontFields.serif', defaultMessage: 'Serif' },
  mono: { id: 'themeFontFields.mono', defaultMessage: 'Monospace' },
  display: { id: 'themeFontFields.display', defaultMessage: 'Display' },
  handwriting: { id: 'themeFontFields.handwriting', defaultMessage: 'Handwriting' },
});

/** Options that aren't font families. */
const [DEFAULT, UPLOAD, UPLOADED] = ['__default__', '__upload__', '__uploaded__'];

export interface ThemeFontSelectProps {
  readonly label: string;
  readonly value: ThemeFont | undefined;
  /** Name of the font that applies without a choice. */
  readonly placeholder: string;
  readonly onChange: (font: ThemeFont | undefined) => void;
}

/** The fonts of the catalog, each in its own typeface, and font files of the user. */
export function ThemeFontSelect({ label, value, placeholder, onChange }: ThemeFontSelectProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const file = useRef<HTMLInputElement>(null);
  const policy = useMediaPolicy();
  const isSignedIn = useCurrentUser().user !== undefined;
  const { upload } = useMediaUploads();
  const { mutate, isPending } = useMutation({
    mutationFn: (font: File) => upload(font),
    networkMode: 'always',
    onSuccess: ([stored], { name }) => stored && onChange({ family: fontFamilyFromFileName(name), url: stored[1] }),
    onError: (error) =>
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.uploadFailed),
        description: blossomErrorReason(error),
      }),
  });
  const known = value && findCatalogFont(value.family);
  const isUploaded = Boolean(value?.url && !known);

  const choose = (choice: string) => {
    if (choice === UPLOAD) file.current?.click();
    else if (choice === DEFAULT) onChange(undefined);
    else if (choice !== UPLOADED) onChange({ family: choice });
  };
  const takeFile = ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    const [chosen] = currentTarget.files ?? [];
    currentTarget.value = '';
    if (!chosen) return;
    const ending = FONT_FILE_ENDING.exec(chosen.name)?.[1]?.toLowerCase();
    // Some systems don't know the type of font files, but servers require one.
    if (ending) mutate(new File([chosen], chosen.name, { type: `font/${ending}` }));
    else {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.noFont),
        description: formatMessage(MESSAGES.noFontDescription),
      });
    }
  };

  return (
    <div className="grid min-w-0 gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <Select
        value={isUploaded ? UPLOADED : (known?.family ?? value?.family ?? DEFAULT)}
        disabled={isPending}
        onValueChange={choose}
      >
        <SelectTrigger id={id}>
          {isPending ? <span>{formatMessage(MESSAGES.uploading)}</span> : <SelectValue />}
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={DEFAULT}>{placeholder}</SelectItem>
          {isUploaded && (
            <SelectItem value={UPLOADED}>
              <span style={{ fontFamily: themeFontFamilyCss(value, policy) }}>{value?.family}</span>
            </SelectItem>
          )}
          {FONT_CATALOG.length > 0 &&
            Object.entries(CATEGORIES).map(([category, name]) => (
              <SelectGroup key={category}>
                <SelectLabel>{formatMessage(name)}</SelectLabel>
                {FONT_CATALOG.filter((font) => font.category === category).map(({ family }) => (
                  <SelectItem key={family} value={family}>
                    <span style={{ fontFamily: themeFontFamilyCss({ family }, policy) }}>{family}</span>
                  </SelectItem>
                ))}
              </SelectGroup>
            ))}
          {isSignedIn && (
            <>
              <SelectSeparator />
              <SelectItem value={UPLOAD}>{formatMessage(MESSAGES.upload)}</SelectItem>
            </>
          )}
        </SelectContent>
      </Select>
      <input ref={file} type="file" accept=".woff2,.woff,.ttf,.otf" aria-label={label} hidden onChange={takeFile} />
    </div>
  );
}
