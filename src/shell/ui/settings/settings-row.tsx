import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link } from '../../routes/router.tsx';
import { cn } from '../cn.ts';
import { SettingsIcon, type SettingsTone } from './settings-icon.tsx';
import { SettingsInfo } from './settings-info.tsx';

const ABOUT = messageDescriptor({ id: 'settingsSection.aboutRow', defaultMessage: 'About {label}' });

export interface SettingsRowProps {
  /** Without a label, the row contains only its children. */
  readonly label?: ReactNode;
  readonly description?: ReactNode;
  /** A longer explanation that opens from a small button. Not available in rows that can be pressed. */
  readonly info?: ReactNode;
  readonly icon?: ReactNode;
  readonly tone?: SettingsTone;
  /** The current value, shown in muted text. */
  readonly value?: ReactNode;
  /** The control at the end of the row. */
  readonly children?: ReactNode;
  /** The id of that control, for which the row's text is the label. The description's id has the suffix "-hint". */
  readonly controlId?: string;
  readonly onClick?: () => void;
  /** For a row that expands and collapses others. */
  readonly expanded?: boolean;
  /** A path within the app. */
  readonly to?: string;
  /** Any other URL, such as a web page or "mailto:". */
  readonly href?: string;
  readonly chevron?: boolean;
  readonly destructive?: boolean;
  /** On narrow screens, the control is placed below the text at full width. */
  readonly stack?: boolean;
  readonly className?: string;
}

const isWebAddress = (href: string): boolean => /^https?:/i.test(href);

export function SettingsRow({ label, children, className, onClick, expanded, to, href, ...row }: SettingsRowProps) {
  const classes = cn('settings-row', row.stack && 'settings-row-stack', className);
  if (!label) return <div className={classes}>{children}</div>;
  const canPress = Boolean(onClick ?? to ?? href);
  const content = (
    <RowContent {...row} label={label} chevron={row.chevron ?? to !== undefined} canPress={canPress}>
      {children}
    </RowContent>
  );
  if (to !== undefined) {
    return (
      <Link to={to} className={classes} onClick={onClick}>
        {content}
      </Link>
    );
  }
  if (href !== undefined) {
    return (
      <a
        href={href}
        className={classes}
        {...(isWebAddress(href) && { target: '_blank', rel: 'noopener noreferrer' })}
        onClick={onClick}
      >
        {content}
      </a>
    );
  }
  if (onClick) {
    return (
      <button type="button" aria-expanded={expanded} className={classes} onClick={onClick}>
        {content}
      </button>
    );
  }
  return <div className={classes}>{content}</div>;
}

interface RowContentProps extends Omit<SettingsRowProps, 'className' | 'onClick' | 'expanded' | 'to' | 'href'> {
  readonly canPress: boolean;
}

function RowContent({
  label,
  description,
  info,
  icon,
  tone,
  value,
  children,
  controlId,
  chevron,
  destructive,
  canPress,
}: RowContentProps) {
  const { formatMessage } = useAppIntl();
  const about = typeof label === 'string' ? formatMessage(ABOUT, { label }) : undefined;
  return (
    <>
      {icon && <SettingsIcon icon={icon} tone={tone} className="settings-row-icon" />}
      <span className="settings-row-text">
        <span className={cn('flex items-center gap-1 font-medium', destructive && 'text-destructive')}>
          {controlId ? (
            // Extends the label over the whole row, which makes it easier to press.
            <label htmlFor={controlId} className="after:absolute after:inset-0">
              {label}
            </label>
          ) : (
            <span>{label}</span>
          )}
          {info && !canPress && <SettingsInfo label={about}>{info}</SettingsInfo>}
        </span>
        {description && (
          <span
            id={controlId && `${controlId}-hint`}
            className="mt-px block text-sm wrap-anywhere text-muted-foreground"
          >
            {description}
          </span>
        )}
      </span>
      {value !== undefined && (
        <span
          className={cn(
            'ms-auto truncate text-end text-muted-foreground',
            canPress ? (description ? 'max-w-[45%]' : 'max-w-[60%]') : 'max-w-full flex-none',
          )}
        >
          {value}
        </span>
      )}
      {children && <span className="settings-row-control">{children}</span>}
      {chevron && <ChevronRight aria-hidden className="ms-auto size-3.5 stroke-2 text-muted-foreground" />}
    </>
  );
}
