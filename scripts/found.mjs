// `npm run found`: creates a site's community and prints the site's settings.
import { ensurePackages } from './install.mjs';

ensurePackages();
const { createServer } = await import('vite');
// Vite loads the app's own sources, some of them on demand.
const server = await createServer({
  configFile: false,
  logLevel: 'error',
  appType: 'custom',
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
});
try {
  const { found } = await server.ssrLoadModule('/scripts/found/found.ts');
  await found(process.argv.slice(2));
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
// Sockets and timers of the app would keep the process running.
process.exit();
