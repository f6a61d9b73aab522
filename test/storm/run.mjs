// `npm run storm -- --seed 7 --minutes 10`: the storms of the end-to-end tests, longer or with another seed. With
// `absence`, `storm` or `tabs` before that only one of them; `--messages 5000` is for the absence.
import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { ensureChromium, ensurePackages } from '../../scripts/install.mjs';

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: {
    seed: { type: 'string', default: '7' },
    minutes: { type: 'string', default: '10' },
    messages: { type: 'string', default: '3000' },
  },
});
ensurePackages();
ensureChromium();
const env = {
  ...process.env,
  STORM_SEED: values.seed,
  STORM_MINUTES: values.minutes,
  STORM_MESSAGES: values.messages,
};
const files = `test/storm/${positionals[0] ?? ''}`;
const child = spawn('node_modules/.bin/vitest', ['run', '--project', 'e2e', files], { env, stdio: 'inherit' });
child.on('close', (code) => {
  process.exitCode = code ?? 1;
});
