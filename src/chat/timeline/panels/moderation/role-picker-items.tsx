import type { CSSProperties } from 'react';
import type { MenuParts } from './types.ts';
import type { RolePicker } from './role-picker.ts';

export interface RolePickerItemsProps extends Pick<MenuParts, 'CheckboxItem'> {
  readonly picker: RolePicker;
}

/** The roles of a person, to be ticked one after the other: the menu stays open. */
export const RolePickerItems = ({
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
      <span className="truncate" style={color ? ({ color: hexOf(color) } as CSSProperties) : undefined}>
        {name}
      </span>
      {channelName && <span className="truncate text-muted-foreground"># {channelName}</span>}
    </CheckboxItem>
  ));

const hexOf = (color: number): string => `#${(color & 0xff_ffff).toString(16).padStart(6, '0')}`;
