import { expect, test } from 'vitest';
import { routeLabelOf } from './route-label-context.ts';

const DIALOG = `/c/harbour/dialogs/${'d'.repeat(64)}`;
const LABELS = new Map([
  [DIALOG, 'Ropes'],
  ['/c/harbour/chat', '#chat'],
]);

test.each([
  [DIALOG, 'Ropes'],
  [`${DIALOG}?from=mail`, 'Ropes'],
  [`${DIALOG}/chat/t/first/m/answer?from=mail`, 'Ropes'],
  [`/c/harbour/dialogs/${'e'.repeat(64)}/chat/t/root`, undefined],
  ['/c/harbour/chat/m/message', undefined],
])('routeLabelOf(%s) returns %s', (path, label) => expect(routeLabelOf(LABELS, path)).toBe(label));
