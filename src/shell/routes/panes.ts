// The reserved words that can take the position of an id in a path.

/** The views of a community, in the order in which the router registers them. */
export const TAVRINE_PANES = [
  'profile',
  'all',
  'pulse',
  'topics',
  'dialogs',
  'mentions',
  'threads',
  'projects',
  'audit',
  'invites',
  'banned',
  'members',
  'reports',
  'applications',
  'roles',
  'settings',
  'suspicious',
] as const;
export const SERVER_PANES = ['projects', 'inbox'] as const;

export type TavrinePane = (typeof TAVRINE_PANES)[number];
export type ServerPane = (typeof SERVER_PANES)[number];

export const isTavrinePane = (text: string): text is TavrinePane => (TAVRINE_PANES as readonly string[]).includes(text);
export const isServerPane = (text: string): text is ServerPane => (SERVER_PANES as readonly string[]).includes(text);
