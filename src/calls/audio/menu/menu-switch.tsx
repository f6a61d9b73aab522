import { Switch } from '#src/shell/ui/inputs/switch.tsx';
import { menuRowClass } from '#src/shell/ui/menus/menu-look.ts';

export interface MenuSwitchProps {
  readonly label: string;
  readonly checked: boolean;
  readonly onCheckedChange: (isOn: boolean) => void;
}

export const MenuSwitch = ({ label, ...state }: MenuSwitchProps) => (
  <label className={menuRowClass({}, 'hover:bg-wash-2')}>
    <span className="flex-1">{label}</span>
    <Switch {...state} />
  </label>
);
