// Included in each page of a separate build: the functions behind the UI, for tests of what the UI doesn't offer.
const tools = {
  apps: () => import('./app-tools.tsx'),
  community: () => import('./community-tools.ts'),
  member: () => import('./member-tools.tsx'),
};

declare global {
  var pageTools: typeof tools;
}
globalThis.pageTools = tools;
