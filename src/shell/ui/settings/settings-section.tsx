import { useContext, type ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '../cn.ts';
import { SettingsTitleContext } from './settings-contexts.ts';
import { SettingsInfo } from './settings-info.tsx';

const ABOUT = messageDescriptor({ id: 'settingsSection.aboutGroup', defaultMessage: 'About {title}' });

export interface SettingsSectionProps {
  /** Links to "/settings#<id>" lead to this section. */
  readonly id?: string;
  readonly title?: ReactNode;
  /** Small text below the rows that applies to all of them. */
  readonly footer?: ReactNode;
  /** A longer explanation that opens from a small button. */
  readonly info?: ReactNode;
  /** Omits the panel around the rows. */
  readonly bare?: boolean;
  /** The rows. The search shows and hides each direct child separately. */
  readonly children: ReactNode;
  readonly className?: string;
}

/** A group of settings rows. */
export function SettingsSection({ id, title, footer, info, bare = false, children, className }: SettingsSectionProps) {
  const { formatMessage } = useAppIntl();
  const paneTitle = useContext(SettingsTitleContext);
  const text = typeof title === 'string' ? title : '';
  return (
    <section
      id={id && `settings-${id}`}
      data-settings-section=""
      data-settings-title={[paneTitle, text].filter(Boolean).join(' ')}
      className={cn('scroll-mt-6', className)}
    >
      {title && (
        <div className="mb-2 flex min-h-6 items-center gap-1">
          <h3 className="caps">{title}</h3>
          {info && <SettingsInfo label={text ? formatMessage(ABOUT, { title: text }) : undefined}>{info}</SettingsInfo>}
        </div>
      )}
      <div data-settings-body="" className={bare ? undefined : 'settings-panel'}>
        {children}
      </div>
      {footer && <div className="mt-2 text-sm text-balance text-muted-foreground">{footer}</div>}
    </section>
  );
}
