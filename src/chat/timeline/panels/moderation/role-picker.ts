// The changes that a page lets the user make to a person's roles.

export interface RoleChoice {
  readonly id: string;
  readonly name: string;
  /** 0xrrggbb; 0 means no colour. */
  readonly color: number;
  /** For a role that applies to one channel: the channel's name, or null if it no longer exists. */
  readonly channelName?: string | null;
  readonly isAssignable: boolean;
}

export interface RolePicker {
  readonly catalog: readonly RoleChoice[];
  readonly heldRoleIds: readonly string[];
  readonly isToggling: (roleId: string) => boolean;
  readonly onToggle: (roleId: string, isOn: boolean) => void;
}
