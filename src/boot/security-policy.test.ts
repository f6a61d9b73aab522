import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { securityHeader } from './security-policy.ts';

test("the README's web server settings contain the current security policy", async () => {
  expect(await readFile('README.md', 'utf8')).toContain(`set $policy "${securityHeader({})}";`);
});
