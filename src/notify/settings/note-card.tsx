import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';

/** Explains why there are no settings. */
export const SettingsNoteCard = ({ children }: { readonly children: ReactNode }) => (
  <SettingsSection>
    <SettingsRow>
      <p className="text-sm text-muted-foreground">{children}</p>
    </SettingsRow>
  </SettingsSection>
);

interface WarningRowProps {
  readonly text: string;
  /** Buttons that solve the problem. */
  readonly children?: ReactNode;
}

/** A problem that prevents notifications. */
export const WarningRow = ({ children, text }: WarningRowProps) => (
  <SettingsRow className="gap-y-2 bg-warning/10">
    <TriangleAlert aria-hidden className="size-4 flex-none text-warning" />
    <p className="min-w-0 flex-1 basis-48 text-sm">{text}</p>
    {children}
  </SettingsRow>
);
