import { useId } from 'react';
import type { CustomTheme, ThemeBackground, ThemeColors, ThemeFont } from '#src/core/config/app-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { ColorPicker } from './color-picker.tsx';
import { ThemeBackgroundField } from './theme-background-field.tsx';
import { ThemeFontSelect } from './theme-font-select.tsx';
import { ThemeSample } from './theme-sample.tsx';

const MESSAGES = messageDescriptorMap({
  background: { id: 'themeBuilderFields.background', defaultMessage: 'Background' },
  text: { id: 'themeBuilderFields.text', defaultMessage: 'Text' },
  primary: { id: 'themeBuilderFields.primary', defaultMessage: 'Primary' },
  name: { id: 'themeBuilderFields.name', defaultMessage: 'Name' },
  namePlaceholder: { id: 'themeSelector.builder.namePlaceholder', defaultMessage: 'My theme' },
  font: { id: 'themeFontFields.font', defaultMessage: 'Font' },
  nameFont: { id: 'themeFontFields.nameFont', defaultMessage: 'Name font' },
  defaultFont: { id: 'themeFontFields.default', defaultMessage: 'Default' },
});

const COLORS = ['background', 'text', 'primary'] as const;
const MAX_NAME_CHARS = 40;

/** A theme while it is being edited. Fields are undefined until the user chooses them. */
export interface ThemeDraft {
  readonly title: string;
  readonly colors: ThemeColors;
  readonly font: ThemeFont | undefined;
  readonly titleFont: ThemeFont | undefined;
  readonly background: ThemeBackground | undefined;
}

export interface ThemeFieldsProps {
  readonly theme: ThemeDraft;
  readonly onChange: (change: Partial<ThemeDraft>) => void;
  readonly onUploadingChange: (uploading: boolean) => void;
}

/** All fields of a theme, with a preview. */
export function ThemeFields({ theme, onChange, onUploadingChange }: ThemeFieldsProps) {
  const { formatMessage } = useAppIntl();
  const nameId = useId();
  const { title, colors, font, titleFont, background } = theme;
  return (
    <div className="grid gap-5">
      <ThemeSample {...theme} />
      <div className="flex justify-center gap-8">
        {COLORS.map((color) => (
          <ColorPicker
            key={color}
            label={formatMessage(MESSAGES[color])}
            value={colors[color]}
            onChange={(value) => onChange({ colors: { ...colors, [color]: value } })}
          />
        ))}
      </div>
      <div className="grid gap-1.5">
        <Label htmlFor={nameId}>{formatMessage(MESSAGES.name)}</Label>
        <Input
          id={nameId}
          dir="auto"
          value={title}
          maxLength={MAX_NAME_CHARS}
          placeholder={formatMessage(MESSAGES.namePlaceholder)}
          onChange={({ currentTarget }) => onChange({ title: currentTarget.value })}
        />
      </div>
      <div className="grid grid-cols-2 gap-3">
        <ThemeFontSelect
          label={formatMessage(MESSAGES.font)}
          value={font}
          placeholder={formatMessage(MESSAGES.defaultFont)}
          onChange={(next) => onChange({ font: next })}
        />
        <ThemeFontSelect
          label={formatMessage(MESSAGES.nameFont)}
          value={titleFont}
          placeholder={font?.family ?? formatMessage(MESSAGES.defaultFont)}
          onChange={(next) => onChange({ titleFont: next })}
        />
      </div>
      <ThemeBackgroundField
        value={background}
        onChange={(next) => onChange({ background: next })}
        onUploadingChange={onUploadingChange}
      />
    </div>
  );
}

/** The initial values of a form. */
export const draftOf = (theme: Partial<CustomTheme> | undefined, colors: ThemeColors): ThemeDraft => ({
  title: theme?.title ?? '',
  colors: theme?.colors ?? colors,
  font: theme?.font,
  titleFont: theme?.titleFont,
  background: theme?.background,
});
