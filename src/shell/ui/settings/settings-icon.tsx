import type { CSSProperties, ReactNode } from 'react';
import { cn } from '../cn.ts';

export type SettingsTone = 'primary' | 'accent2' | 'success' | 'warning' | 'destructive' | 'muted';

/** The text colour of each tone. The icon's background has the same colour with low opacity. */
const SETTINGS_ICON_TONES: Readonly<Record<SettingsTone, string>> = {
  primary: 'var(--ink-primary)',
  accent2: 'var(--ink-accent2)',
  success: 'var(--ink-success)',
  warning: 'var(--ink-warning)',
  destructive: 'var(--ink-destructive)',
  muted: 'var(--ink-soft)',
};

export interface SettingsIconProps {
  readonly icon: ReactNode;
  readonly tone?: SettingsTone | undefined;
  readonly className?: string;
}

export const SettingsIcon = ({ icon, tone = 'muted', className }: SettingsIconProps) => (
  <span
    aria-hidden
    className={cn('tile cut [&>.lucide]:size-4', className)}
    style={{ '--tone': SETTINGS_ICON_TONES[tone] } as CSSProperties}
  >
    {icon}
  </span>
);
