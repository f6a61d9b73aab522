import type { ReactNode } from 'react';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';

export interface NotificationToggleProps {
  /** Whether it follows another toggle section. */
  readonly isSecond?: boolean;
  readonly title: string;
  readonly description: string;
  readonly info?: ReactNode;
  readonly enabled: boolean;
  readonly busy: boolean;
  /** Why it can't be turned on. */
  readonly blockedMessage?: string | false;
  /** What happens when it is turned on. */
  readonly hint?: string | false;
  readonly onToggle: (isOn: boolean) => void;
}

/** A switch for one way of notifying. */
export function NotificationToggleSection(props: NotificationToggleProps) {
  const { blockedMessage, busy, description, enabled, hint, info, isSecond = false, onToggle, title } = props;
  const note = blockedMessage ? (
    <ErrorLine className="mt-1">{blockedMessage}</ErrorLine>
  ) : (
    hint && <span className="text-warning">{hint}</span>
  );
  return (
    <SettingsSection {...(!isSecond && { id: 'notifications' })}>
      <SwitchRow
        label={title}
        info={info}
        description={
          <>
            {description}
            {note && <> {note}</>}
          </>
        }
        checked={enabled}
        disabled={busy || Boolean(blockedMessage)}
        onCheckedChange={onToggle}
      />
    </SettingsSection>
  );
}
