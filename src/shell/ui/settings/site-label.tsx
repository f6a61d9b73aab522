import type { ReactNode } from 'react';
import { SettingsIcon } from './settings-icon.tsx';

export interface SiteLabelProps {
  readonly host: string;
  /** In place of its first letter. */
  readonly icon?: ReactNode;
  /** In small text below the host. */
  readonly children?: ReactNode;
}

/** A site as one entry of a list. */
export const SiteLabel = ({ host, icon, children }: SiteLabelProps) => (
  <>
    <SettingsIcon icon={icon ?? <span className="text-sm font-semibold">{host.charAt(0).toUpperCase()}</span>} />
    <span className="min-w-0">
      <span className="block truncate font-medium">{host}</span>
      {children && <span className="flex min-w-0 items-center gap-1.5 text-xs text-muted-foreground">{children}</span>}
    </span>
  </>
);
