// The panes and sections that links such as "/settings#<pane>" can lead to.

export const SETTINGS_PANES = [
  'profile',
  'sovra',
  'account',
  'notifications',
  'privacy',
  'blocked',
  'muted-words',
  'appearance',
  'chat',
  'dms',
  'voice',
  'emojis',
  'relays',
  'wallet',
  'storage',
  'desktop',
  'diagnostics',
  'support',
  'about',
] as const;

export type SettingsPaneId = (typeof SETTINGS_PANES)[number];

/** Maps sections with their own links to the panes that contain them. */
const SETTINGS_ANCHOR_PANES: ReadonlyMap<string, SettingsPaneId> = new Map([
  ['keys', 'account'],
  ['sync', 'account'],
  ['standing', 'account'],
  ['danger', 'account'],
  ['muted', 'blocked'],
  ['media', 'privacy'],
  ['links', 'privacy'],
  ['discover', 'privacy'],
  ['spam-filter', 'chat'],
  ['app-relays', 'relays'],
  ['uploads', 'relays'],
]);

/** Panes that are opened from another pane. */
const SETTINGS_PARENT_PANES: ReadonlyMap<SettingsPaneId, SettingsPaneId> = new Map([
  ['blocked', 'privacy'],
  ['muted-words', 'privacy'],
]);

export interface SettingsTarget {
  /** The panes to open, the parent first. */
  readonly stack: readonly SettingsPaneId[];
  /** The section to scroll to. */
  readonly anchor?: string;
}

const isSettingsPane = (id: string): id is SettingsPaneId => (SETTINGS_PANES as readonly string[]).includes(id);

/** Null for an unknown target. */
export function resolveSettingsTarget(target: string): SettingsTarget | null {
  const pane = SETTINGS_ANCHOR_PANES.get(target) ?? (isSettingsPane(target) ? target : undefined);
  if (!pane) return null;
  const parent = SETTINGS_PARENT_PANES.get(pane);
  return { stack: parent ? [parent, pane] : [pane], ...(pane !== target && { anchor: target }) };
}
