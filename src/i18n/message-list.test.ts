import { execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

async function listMessages(source: string): Promise<unknown> {
  const folder = await mkdtemp(join(tmpdir(), 'messages-'));
  try {
    await writeFile(join(folder, 'view.tsx'), source);
    const { stdout } = await promisify(execFile)('node', ['scripts/messages.mjs', folder]);
    return JSON.parse(stdout);
  } finally {
    await rm(folder, { recursive: true });
  }
}

test('messages.mjs lists message descriptors and elements, and skips code that only passes them on', async () => {
  const source = `
    const A = { id: 'b.two', description: 'x', defaultMessage: 'it\\'s ' + "long" } as const;
    const view = <><input id="field" /><AppMessage defaultMessage="One" id="a.one" />can't</>;
    const pass = ({ id, defaultMessage }: Message) => format({ id, defaultMessage });`;
  expect(await listMessages(source)).toEqual([
    { id: 'a.one', defaultMessage: 'One' },
    { id: 'b.two', defaultMessage: "it's long" },
  ]);
});

test.each([
  ['two texts for one id', `[{ id: 'a', defaultMessage: 'x' }, { id: 'a', defaultMessage: 'y' }]`, /two texts/],
  ['a text computed at run time', `({ id: 'a', defaultMessage: \`\${x}\` })`, /plain texts/],
])('messages.mjs rejects %s', async (_, source, reason) => {
  await expect(listMessages(source)).rejects.toThrow(reason);
});
