// Comes with each page of one build: functions behind the screens, for tests of what has no screen or what no screen does.
const tools = {
  apps: () => import('./app-tools.tsx'),
  community: () => import('./community-tools.ts'),
  member: () => import('./member-tools.tsx'),
};

declare global {
  var pageTools: typeof tools;
}
globalThis.pageTools = tools;
