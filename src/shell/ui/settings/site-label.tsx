import type { ReactNode } from 'react';
import { SettingsIcon } from './settings-icon.tsx';

export interface SiteLabelProps {
  readonly host: string;
  /** Replaces the first letter of the host. */
  readonly icon?: ReactNode;
  /** Small text below the host. */
  readonly children?: ReactNode;
}

/** A website as an entry in a list. */
export const SiteLabel = ({ host, icon, children }: SiteLabelProps) => (
  <>
    <SettingsIcon icon={icon ?? <span className="text-sm font-semibold">{host.charAt(0).toUpperCase()}</span>} />
    <span className="min-w-0">
      <span className="block truncate font-medium">{host}</span>
      {children && <span className="flex min-w-0 items-center gap-1.5 text-xs text-muted-foreground">{children}</span>}
    </span>
  </>
);
