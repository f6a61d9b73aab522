import { expect, test } from 'vitest';
import { parseCommandRun } from './command-run.ts';

const forBot = [['bot', 'b1']];

test.each([
  [' /Help ', [], { name: 'help' }],
  ['/roll 2', [], undefined],
  ['/roll 2', forBot, { name: 'roll', bot: 'b1' }],
  ['/weather tomorrow', [], { name: 'weather' }],
  ['/ roll', forBot, undefined],
  [`/${'a'.repeat(33)}`, forBot, undefined],
  ['/usr/bin', [], undefined],
])('parseCommandRun(%j) with the tags %j returns %j', (content, tags, run) =>
  expect(parseCommandRun(content, tags, new Set(['weather']))).toEqual(run),
);
