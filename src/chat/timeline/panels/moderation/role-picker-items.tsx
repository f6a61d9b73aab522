import { KeyRound } from 'lucide-react';
import { roleColorHex } from '../../fold/role-color.ts';
import { DROPDOWN_PARTS, MenuSection } from './menu-section.tsx';
import type { MenuParts } from './types.ts';
import type { RolePicker } from './role-picker.ts';

interface RolePickerSectionProps {
  readonly label: string;
  readonly picker: RolePicker;
}

/** A submenu with a person's roles. */
export const RolePickerSection = ({ label, picker }: RolePickerSectionProps) => (
  <MenuSection parts={DROPDOWN_PARTS} icon={KeyRound} label={label} className="max-h-72 w-56 overflow-y-auto">
    <RolePickerItems CheckboxItem={DROPDOWN_PARTS.CheckboxItem} picker={picker} />
  </MenuSection>
);

interface RolePickerItemsProps extends Pick<MenuParts, 'CheckboxItem'> {
  readonly picker: RolePicker;
}

/** Several roles can be toggled in a row, because the menu stays open. */
const RolePickerItems = ({
  CheckboxItem,
  picker: { catalog, heldRoleIds, isToggling, onToggle },
}: RolePickerItemsProps) =>
  catalog.map(({ channelName, color, id, isAssignable, name }) => (
    <CheckboxItem
      key={id}
      checked={heldRoleIds.includes(id)}
      disabled={!isAssignable || isToggling(id)}
      onCheckedChange={(isOn) => onToggle(id, isOn)}
      onSelect={(event) => event.preventDefault()}
    >
      <span className="truncate" style={{ color: roleColorHex(color) }}>
        {name}
      </span>
      {channelName && <span className="truncate text-muted-foreground"># {channelName}</span>}
    </CheckboxItem>
  ));
