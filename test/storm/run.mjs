// `npm run storm -- --seed 7 --minutes 10`: the storm of the end-to-end tests, longer or with another seed.
import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { ensureChromium, ensurePackages } from '../../scripts/install.mjs';

const { values } = parseArgs({
  options: { seed: { type: 'string', default: '7' }, minutes: { type: 'string', default: '10' } },
});
ensurePackages();
ensureChromium();
const env = { ...process.env, STORM_SEED: values.seed, STORM_MINUTES: values.minutes };
const child = spawn('node_modules/.bin/vitest', ['run', '--project', 'e2e', 'test/storm'], { env, stdio: 'inherit' });
child.on('close', (code) => {
  process.exitCode = code ?? 1;
});
