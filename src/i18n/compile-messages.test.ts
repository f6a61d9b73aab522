import { expect, test } from 'vitest';
import { compileTexts } from '../../scripts/compile-messages.ts';

const compiled = (source: string) => compileTexts(source, 'file.tsx');

test.each([
  [
    'in an object',
    `const NAME = { note: 'Ж', defaultMessage: 'Hi' };`,
    `const NAME = { note: 'Ж', defaultMessage: [{"type":0,"value":"Hi"}] };`,
  ],
  ['in two pieces', `f({ defaultMessage: 'a' + \n'b' })`, `f({ defaultMessage: [{"type":0,"value":"ab"}] })`],
  ['as an attribute', `<M defaultMessage="Hi" id="x" />`, `<M defaultMessage={[{"type":0,"value":"Hi"}]} id="x" />`],
  ['that is handed on', `<M defaultMessage={text} />`, `<M defaultMessage={text} />`],
])('a text %s', (_, source, result) => expect(compiled(source)).toBe(result));
