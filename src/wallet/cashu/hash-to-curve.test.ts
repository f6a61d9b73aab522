import { hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { hashToCurve } from './hash-to-curve.ts';

// The examples of NUT-00.
test.each([
  ['00', '024cce997d3b518f739663b757deaec95bcd9473c30a14ac2fd04023a739d1a725'],
  ['01', '022e7158e11c9506f1aa4248bf531298daa7febd6194f003edcd9b93ade6253acf'],
  ['02', '026cdbe15362df59cd1dd3c9c11de8aedac2106eca69236ecd9fbe117af897be4f'],
])('hashToCurve for a secret that ends in %s', (end, point) => {
  expect(hashToCurve(hexToBytes(end.padStart(64, '0')))).toBe(point);
});
