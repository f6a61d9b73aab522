/** Which places of the rail hold something unread. */
export interface RailUnread {
  readonly feed?: boolean;
  readonly chat?: boolean;
  readonly topics?: boolean;
  readonly messages?: boolean;
  readonly notifications?: boolean;
}

export const useRailUnread = (): RailUnread => ({});
