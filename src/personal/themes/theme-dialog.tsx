import { Palette } from 'lucide-react';
import type { Dispatch, ReactNode, SetStateAction } from 'react';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ThemeFields, type ThemeDraft, type ThemeFieldsProps } from './theme-fields.tsx';

export interface ThemeDialogProps extends Pick<ThemeFieldsProps, 'onUploadingChange' | 'theme'> {
  readonly title: string;
  /** The accessible name, if the title is shorter. */
  readonly label?: string;
  readonly description: string;
  readonly onChange: Dispatch<SetStateAction<ThemeDraft>>;
  readonly onClose: () => void;
  /** The buttons that save or apply the theme. */
  readonly children: ReactNode;
}

/** A form for themes of all kinds. Open while it is mounted. */
export const ThemeDialog = ({ title, label = title, description, onChange, ...props }: ThemeDialogProps) => (
  <Dialog open onOpenChange={(open) => !open && props.onClose()}>
    <ChromeDialogContent title={label}>
      <ChromeDialogHeader icon={<Palette />} title={title} description={description} />
      <ThemeFields
        theme={props.theme}
        onChange={(change) => onChange((current) => ({ ...current, ...change }))}
        onUploadingChange={props.onUploadingChange}
      />
      {props.children}
    </ChromeDialogContent>
  </Dialog>
);
