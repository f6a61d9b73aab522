import type { CSSProperties } from 'react';
import { useMediaPolicy, useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useDrawableSrc } from '#src/core/media/use-opened-picture.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { themePaletteCssVars } from '#src/shell/theme/palette.ts';
import { cssUrlValue } from '#src/shell/theme/theme-appliers.tsx';
import { themeFontFamilyCss } from '#src/shell/theme/theme-fonts.ts';
import type { ThemeDraft } from './theme-fields.tsx';

const MESSAGES = messageDescriptorMap({
  preview: { id: 'themeBuilderFields.preview', defaultMessage: 'Preview' },
  sample: { id: 'themeBuilderFields.sample', defaultMessage: 'The quick brown fox.' },
  button: { id: 'themeBuilderFields.button', defaultMessage: 'Button' },
  muted: { id: 'themeBuilderFields.mutedRow', defaultMessage: 'A muted surface row.' },
});

/** A small preview of the theme. */
export function ThemeSample({ title, colors, font, titleFont = font, background }: ThemeDraft) {
  const { formatMessage } = useAppIntl();
  const policy = useMediaPolicy();
  const picture = useDrawableSrc(useProxiedMediaUrl(background?.url));
  const isTile = background?.mode === 'tile';
  return (
    <div
      className="in-theme relative isolate grid grid-cols-1 gap-3 overflow-hidden rounded-lg border border-line bg-background p-4 text-foreground"
      style={{ ...themePaletteCssVars(colors), fontFamily: themeFontFamilyCss(font, policy) } as CSSProperties}
    >
      {picture && (
        <span
          className="absolute inset-0 -z-1 opacity-25"
          style={{
            background: `${cssUrlValue(picture)} center / ${isTile ? 'auto' : 'cover'} ${isTile ? 'repeat' : 'no-repeat'}`,
          }}
        />
      )}
      <div className="flex items-center gap-3">
        <span className="size-9 flex-none rounded-full bg-primary" />
        <p className="min-w-0 flex-1">
          <span
            className="block truncate font-semibold text-primary"
            style={{ fontFamily: themeFontFamilyCss(titleFont, policy) }}
          >
            {title.trim() || formatMessage(MESSAGES.preview)}
          </span>
          <span className="block text-muted-foreground">{formatMessage(MESSAGES.sample)}</span>
        </p>
        <span className="cut bg-primary px-3 py-1.5 font-medium text-primary-foreground">
          {formatMessage(MESSAGES.button)}
        </span>
      </div>
      <p className="rounded-md bg-secondary px-3 py-2">{formatMessage(MESSAGES.muted)}</p>
    </div>
  );
}
