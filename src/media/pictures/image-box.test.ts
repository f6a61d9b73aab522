import { expect, test } from 'vitest';
import { imageBoxFor } from './image-box.ts';

test.each([
  ['1000x500', 384],
  ['200x800', 80],
  ['300x200', 300],
  ['0x100', undefined],
  ['axb', undefined],
  ['100', undefined],
  ['1x900000', undefined],
  ['Infinityx1', undefined],
  [undefined, undefined],
])('imageBoxFor the size %s returns the width %s', (dim, width) => expect(imageBoxFor(dim)?.width).toBe(width));
