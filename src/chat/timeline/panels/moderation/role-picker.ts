// What a page lets its reader do with the roles of a person.

export interface RoleChoice {
  readonly id: string;
  readonly name: string;
  /** 0xrrggbb; 0 for none. */
  readonly color: number;
  /** Of a role for one channel: where it counts; null when the channel is gone. */
  readonly channelName?: string | null;
  readonly isAssignable: boolean;
}

export interface RolePicker {
  readonly catalog: readonly RoleChoice[];
  readonly heldRoleIds: readonly string[];
  readonly isToggling: (roleId: string) => boolean;
  readonly onToggle: (roleId: string, isOn: boolean) => void;
}
