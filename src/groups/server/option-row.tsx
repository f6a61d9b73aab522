import { SwitchRow, type SwitchRowProps } from '#src/shell/ui/settings/switch-row.tsx';

/** A switch for an option of a channel, in a dialog. */
export const OptionRow = (props: SwitchRowProps) => (
  <SwitchRow className="px-0" tone={props.checked ? 'primary' : 'muted'} {...props} />
);
