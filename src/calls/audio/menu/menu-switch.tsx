import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';

export interface MenuSwitchProps {
  readonly label: string;
  readonly checked: boolean;
  readonly onCheckedChange: (isOn: boolean) => void;
}

/** A row of a menu that turns something on and off. The menu stays open. */
export const MenuSwitch = ({ label, checked, onCheckedChange }: MenuSwitchProps) => (
  <DropdownMenuItem
    role="menuitemcheckbox"
    aria-checked={checked}
    onSelect={(event) => {
      event.preventDefault();
      onCheckedChange(!checked);
    }}
  >
    <span className="flex-1">{label}</span>
    <span aria-hidden className="switch" data-state={checked ? 'checked' : 'unchecked'}>
      <span data-state={checked ? 'checked' : 'unchecked'} />
    </span>
  </DropdownMenuItem>
);
