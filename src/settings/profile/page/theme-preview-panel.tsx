import type { CSSProperties } from 'react';
import type { ThemeColors } from '#src/core/config/app-config.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { themePaletteCssVars } from '#src/shell/theme/palette.ts';

const MESSAGES = messageDescriptorMap({
  previewOf: { id: 'naddrPage.previewOf', defaultMessage: 'Preview of {title}' },
  question: { id: 'naddrPage.preview.message1', defaultMessage: 'Trying out a new theme. What do you think?' },
  answer: { id: 'naddrPage.preview.message2', defaultMessage: 'Looks great.' },
});

interface ThemePreviewPanelProps {
  readonly title: string;
  readonly colors: ThemeColors;
}

/** A conversation as it would look in another user's theme. */
export function ThemePreviewPanel({ title, colors }: ThemePreviewPanelProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div
      role="img"
      aria-label={formatMessage(MESSAGES.previewOf, { title })}
      className="in-theme flex h-56 overflow-hidden rounded-lg border border-line bg-background text-foreground"
      style={themePaletteCssVars(colors) as CSSProperties}
    >
      <div className="grid w-14 flex-none content-start justify-items-center gap-2 bg-chrome-deep py-3">
        {['bg-primary', 'bg-secondary', 'bg-muted'].map((fill) => (
          <span key={fill} className={`size-8 rounded-md ${fill}`} />
        ))}
      </div>
      <div className="flex min-w-0 flex-1 flex-col">
        <p className="bg-chrome px-3 py-2 font-semibold"># general</p>
        <div className="grid flex-1 content-center gap-3 px-3">
          <Message from="Ana" avatar="bg-accent" nameClass="text-primary" text={formatMessage(MESSAGES.question)} />
          <Message from="Ben" avatar="bg-secondary" nameClass="" text={formatMessage(MESSAGES.answer)} isQuiet />
        </div>
        <div className="flex gap-2 p-3">
          <span className="flex-1 rounded-md border border-input" />
          <span className="cut bg-primary px-3 py-1 font-medium text-primary-foreground">
            {formatMessage(COMMON_MESSAGES.send)}
          </span>
        </div>
      </div>
    </div>
  );
}

interface MessageProps {
  readonly from: string;
  readonly avatar: string;
  readonly nameClass: string;
  readonly text: string;
  readonly isQuiet?: boolean;
}

const Message = ({ from, avatar, nameClass, text, isQuiet }: MessageProps) => (
  <div className="flex items-center gap-2.5">
    <span className={`size-8 flex-none rounded-full ${avatar}`} />
    <p className="min-w-0">
      <span className={`block font-semibold ${nameClass}`}>{from}</span>
      <span className={isQuiet ? 'block text-muted-foreground' : 'block'}>{text}</span>
    </p>
  </div>
);
