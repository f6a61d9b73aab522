import { APP_NAME } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const TAGLINE = { id: 'brandMark.tagline', defaultMessage: 'A place for our conversations' };

export interface BrandMarkProps {
  readonly tagline?: string;
  readonly lines?: readonly string[];
}

/** The product's name, as shown on the sign-in and similar screens. */
export function BrandMark({ tagline, lines = [] }: BrandMarkProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="flex flex-col items-center text-center">
      <h1 className="indent-[0.16em] text-xl font-semibold tracking-[0.16em]">{APP_NAME}</h1>
      <p className="mt-1.5 text-muted-foreground">{tagline ?? formatMessage(TAGLINE)}</p>
      {lines.map((line, at) => (
        <p key={line} className="mt-2 text-base text-muted-foreground">
          {line}
          {at === lines.length - 1 && <Caret />}
        </p>
      ))}
    </div>
  );
}

export const Caret = () => (
  <span aria-hidden className="ostrel-caret text-primary">
    _
  </span>
);
