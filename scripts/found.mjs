// `npm run found`: makes the community that a site opens, and prints the site's settings.
import { ensurePackages } from './install.mjs';

ensurePackages();
const { createServer } = await import('vite');
// It reads the program's own sources, some of them only when they are needed.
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
// Sockets and timers of the program would go on.
process.exit();
